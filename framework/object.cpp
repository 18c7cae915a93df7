#include "framework/object.h"

#include <algorithm>

namespace zov {

Node::Node(Node* parent) : parent_(parent) {
    if (parent_) parent_->children_.push_back(this);
}

Node::~Node() {
    if (parent_) std::erase(parent_->children_, this);
    for (Node* child : children_) child->parent_ = nullptr;
}

Node* findNode(Node* start, std::string_view path) {
    Node* node = start;
    while (node && !path.empty()) {
        const std::size_t end = std::min(path.find('/'), path.size());
        const std::string_view segment = path.substr(0, end);
        path.remove_prefix(std::min(end + 1, path.size()));
        if (segment == ".") continue;
        if (segment == "..") {
            node = node->parentNode();
            continue;
        }
        const auto& children = node->childNodes();
        const auto found = std::find_if(children.begin(), children.end(), [segment](const Node* child) {
            return !segment.empty() && child->nodeName() == segment;
        });
        node = found == children.end() ? nullptr : *found;
    }
    return node;
}

INode::IAttribute* findAttribute(Node* start, std::string_view path) {
    const std::size_t slash = path.rfind('/');
    Node* node = slash == path.npos ? start : findNode(start, path.substr(0, slash));
    return node ? node->getAttribute(slash == path.npos ? path : path.substr(slash + 1)) : nullptr;
}

std::string nodePath(const Node* top, const Node* node) {
    std::string path;
    for (; node && node != top; node = node->parentNode()) path = node->nodeName() + "/" + path;
    return path;
}

void refcounted::WeakHolder::release() {
    if (--count_ == 0) delete this;
}

refcounted::refcounted() : holder_(new WeakHolder(this)) {}

refcounted::~refcounted() {
    holder_->object_ = nullptr;
    holder_->release();
}

void refcounted::release() {
    if (--count_ == 0) delete this;
}

}  // namespace zov
