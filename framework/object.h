// The object tree: named nodes addressed by paths, and their attributes.
#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

namespace zov {

class IObject {
public:
    virtual ~IObject() = default;
};

class INode : public IObject {
public:
    // Something a node hands out by name: a parameter of a DSP node, an action of the editor.
    class IAttribute {
    public:
        virtual ~IAttribute() = default;
    };

    virtual IAttribute* getAttribute(std::string_view name) = 0;  // null when there is none of that name
    virtual bool hasAttribute(std::string_view name) = 0;
};

// A node appends itself to its parent when constructed and leaves it when destroyed; its children then have no
// parent. Only the thread that owns the tree changes it; any thread may walk up.
class Node : public INode {
public:
    explicit Node(Node* parent = nullptr);
    ~Node() override;
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;

    const std::string& nodeName() const { return name_; }
    void setNodeName(std::string_view name) { name_ = name; }
    Node* parentNode() const { return parent_; }
    const std::vector<Node*>& childNodes() const { return children_; }

    IAttribute* getAttribute(std::string_view) override { return nullptr; }
    bool hasAttribute(std::string_view name) override { return getAttribute(name) != nullptr; }

private:
    std::string name_;
    Node* parent_;
    std::vector<Node*> children_;
};

// Segments are separated by "/": "." stays, ".." is the parent, anything else the child of that name. Unnamed nodes
// are never found. Null as soon as a segment is missing; an empty path is the start node.
Node* findNode(Node* start, std::string_view path);

// The text before the last "/" names the node (the start node without one), the rest its attribute.
INode::IAttribute* findAttribute(Node* start, std::string_view path);

// The names from below `top` down to `node`, each followed by "/"; empty for `top` itself.
std::string nodePath(const Node* top, const Node* node);

// Base of objects that several owners share. A new object has no reference yet; dropping the last one deletes it.
class refcounted {
public:
    // Outlives the object, so that weak references can see that it is gone.
    class WeakHolder {
    public:
        refcounted* object() const { return object_.load(); }
        void addReference() { ++count_; }
        void release();

    private:
        friend class refcounted;
        explicit WeakHolder(refcounted* object) : object_(object) {}
        std::atomic<refcounted*> object_;
        std::atomic<int> count_{1};
    };

    refcounted();
    refcounted(const refcounted&) = delete;
    refcounted& operator=(const refcounted&) = delete;

    void addReference() { ++count_; }
    void release();
    WeakHolder* weakHolder() const { return holder_; }

protected:
    virtual ~refcounted();

private:
    std::atomic<int> count_{0};
    WeakHolder* holder_;
};

}  // namespace zov
