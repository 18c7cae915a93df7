#include "kxQtGUI/Dispatcher.h"

#include <QDynamicPropertyChangeEvent>
#include <QVariant>
#include <QWidget>
#include <algorithm>
#include <charconv>
#include <optional>

#include "kxQtGUI/ParameterConnection.h"

namespace {

constexpr auto unique = static_cast<Qt::ConnectionType>(Qt::DirectConnection | Qt::UniqueConnection);

// A number, or a code of up to four letters and digits when those reach further.
std::optional<int> dataId(std::string_view text) {
    const auto run = [&](bool letters) {
        const auto end = std::find_if(text.begin(), text.end(), [=](char c) {
            return !((c >= '0' && c <= '9') || (letters && ((c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'))));
        });
        return static_cast<std::size_t>(end - text.begin());
    };
    const std::size_t digits = run(false), code = std::min<std::size_t>(run(true), 4);
    if (code == 0) return {};
    if (digits < code) return fourCharCode(text.substr(0, code));
    int number = 0;
    if (std::from_chars(text.data(), text.data() + digits, number).ec != std::errc()) return {};
    return number;
}

}  // namespace

struct Dispatcher::NotificationRecord {
    QObject* widget;
    zovPlugin::IDSPInterface* source;
    int id;
    std::unique_ptr<Notification> notification;
    std::shared_ptr<std::atomic<int>> count = std::make_shared<std::atomic<int>>(0);  // changes reported
    int seen = 0;                                                                     // and shown
    bool dropped = false;

    void run() {
        seen = count->load();
        notification->trigger();
    }
};

Dispatcher* findDispatcher(QWidget* widget) {
    for (; widget; widget = widget->parentWidget()) {
        const QVariant property = widget->property("dispatcher");
        if (property.isValid())
            if (void* pointer = property.value<void*>()) return static_cast<Dispatcher*>(pointer);
    }
    return nullptr;
}

bool bindToTarget(QWidget* widget, QEvent& event, kxDSPProxy* proxy, int* parameterIndex) {
    if (event.type() != QEvent::DynamicPropertyChange ||
        static_cast<QDynamicPropertyChangeEvent&>(event).propertyName() != "target")
        return false;
    Dispatcher* dispatcher = findDispatcher(widget);
    if (!dispatcher) return false;
    event.accept();
    dispatcher->disconnectObject(widget);
    return dispatcher->connectTarget(widget, widget->property("target").toString().toStdString(), proxy,
                                     parameterIndex);
}

Dispatcher::Dispatcher(zov::Node* root) : root_(root) {}

Dispatcher::~Dispatcher() {
    proxies_.clear();  // first: other threads report through them
    disconnectObject(nullptr);
}

bool Dispatcher::connectTarget(QObject* widget, const std::string& target, kxDSPProxy* proxy, int* parameterIndex) {
    bool bound = false;
    for (std::size_t start = 0, end; start <= target.size(); start = end + 1) {
        end = std::min(target.find('|', start), target.size());
        bound = connectPart(widget, target.substr(start, end - start), proxy, parameterIndex);
    }
    return bound;
}

bool Dispatcher::connectPart(QObject* widget, const std::string& part, kxDSPProxy* proxy, int* parameterIndex) {
    if (part.empty()) return false;
    const std::size_t whenChanged = part.find("/user:"), whenIdle = part.find("/idle:");
    const std::size_t pathEnd = whenChanged != std::string::npos ? whenChanged : whenIdle;
    if (pathEnd != std::string::npos && factory_) {
        auto* source = dynamic_cast<kxDSP*>(zov::findNode(root_, part.substr(0, pathEnd)));
        const auto id = dataId(std::string_view(part).substr(part.rfind(':') + 1));
        if (source && !id) return false;
        auto notification = source ? factory_->createNotification(widget, part, source, *id) : nullptr;
        if (notification) {
            actionLinks_[widget].push_back(connectByName(widget, "stateChanged()", this, "stateChanged()"));
            if (whenChanged != std::string::npos) {
                registerNotification(widget, source, *id, std::move(notification));
                notify(source, DataChanged, *id, 0, nullptr, 0);
            } else {
                connect(widget, &QObject::destroyed, this, &Dispatcher::disconnectObject, unique);
                observe(source);
                idleRecords_.push_back(std::make_shared<NotificationRecord>(
                    NotificationRecord{widget, source, *id, std::move(notification)}));
            }
            return true;
        }
    }

    zov::INode::IAttribute* attribute = zov::findAttribute(root_, part);
    if (auto* parameter = dynamic_cast<kxDSP::kxParameter*>(attribute)) {
        if (proxy && proxy->target() != parameter->node) {
            proxy->setTarget(parameter->node);
            proxy->attach();
        }
        if (parameterIndex) *parameterIndex = parameter->index;
        connectParameter(widget, *parameter);
        return true;
    }
    if (auto* action = dynamic_cast<Action*>(attribute))
        connectAction(widget, action, part.find("Untriggering") != std::string::npos);
    return false;
}

void Dispatcher::connectParameter(QObject* widget, const kxDSP::kxParameter& parameter) {
    kxDSP* node = parameter.node;
    const int index = parameter.index;
    observe(node);
    connect(widget, &QObject::destroyed, this, &Dispatcher::disconnectObject, unique);
    auto* connection = connections_.emplace_back(std::make_unique<ParameterConnection>(widget, parameter)).get();
    connect(connection, &ParameterConnection::signalBeginValueChange, this,
            [=, this] { emit beginValueChange(node, index); });
    connect(connection, &ParameterConnection::signalEndValueChange, this,
            [=, this] { emit endValueChange(node, index); });
    connect(connection, &ParameterConnection::signalValueChange, this,
            [=, this] { emit valueChanged(node, index, node->getParameter(index)); });
    connect(connection, &ParameterConnection::signalDisplayValueRequested, this,
            [=, this] { emit displayValueRequested(node, index, node->getParameter(index)); });
    connect(connection, &ParameterConnection::signalContextMenuRequested, this,
            [=, this](QPoint pos) { emit contextMenuRequested(node, index, pos); });
    connect(connection, &ParameterConnection::stateChanged, this, &Dispatcher::stateChanged);
    emit automationStateRequested(node, index);
}

void Dispatcher::connectAction(QObject* widget, Action* action, bool held) {
    auto& links = actionLinks_[widget];
    links.push_back(connectByName(widget, held ? "pressed()" : "clicked()", action, "trigger()"));
    if (held) links.push_back(connectByName(widget, "released()", action, "untrigger()"));
    links.push_back(connectByName(widget, "stateChanged()", this, "stateChanged()"));
    connect(widget, &QObject::destroyed, this, &Dispatcher::disconnectObject, unique);
    connect(action, &Action::dspStateChanged, this, &Dispatcher::stateChanged, unique);
}

void Dispatcher::observe(kxDSP* node) {
    if (std::any_of(proxies_.begin(), proxies_.end(), [=](const auto& proxy) { return proxy->target() == node; }))
        return;
    proxies_.push_back(std::make_unique<kxDSPProxy>(node, this));
    proxies_.back()->attach();
}

void Dispatcher::registerNotification(QObject* widget, zovPlugin::IDSPInterface* source, int id,
                                      std::unique_ptr<Notification> notification) {
    connect(widget, &QObject::destroyed, this, &Dispatcher::disconnectObject, unique);
    if (auto* node = dynamic_cast<kxDSP*>(source)) observe(node);
    changeRecords_.push_back(
        std::make_shared<NotificationRecord>(NotificationRecord{widget, source, id, std::move(notification)}));
    publish();
}

// Other threads count the changes in what was published last.
void Dispatcher::publish() {
    auto reported = std::make_unique<std::vector<Reported>>();
    for (const auto& record : changeRecords_) reported->push_back({record->source, record->id, record->count});
    reported_.publish(std::move(reported));
}

template <typename Condition>
std::vector<QPointer<ParameterConnection>> Dispatcher::connectionsWith(Condition condition) const {
    std::vector<QPointer<ParameterConnection>> found;
    for (const auto& connection : connections_)
        if (condition(*connection)) found.emplace_back(connection.get());
    return found;
}

std::vector<kxDSP::kxParameter> Dispatcher::getConnectedParameters(QObject* widget) const {
    std::vector<kxDSP::kxParameter> parameters;
    for (const auto& connection : connections_)
        if (connection->widget() == widget) parameters.emplace_back(connection->node(), connection->parameterIndex());
    return parameters;
}

void Dispatcher::setAutomationState(zovPlugin::IDSPInterface* dsp, int parameterIndex, int state) {
    for (const auto& connection : connectionsWith([=](const ParameterConnection& candidate) {
             return candidate.node() == dsp && candidate.parameterIndex() == parameterIndex;
         }))
        if (connection) emit connection->setAutomationState(state);
}

void Dispatcher::pushAllValues() {
    for (const auto& connection : connectionsWith([](const ParameterConnection&) { return true; }))
        if (connection) push(connection, connection->node()->getParameter(connection->parameterIndex()));
}

void Dispatcher::enableNotify() {
    notifyEnabled_ = true;
    pushAllValues();
}

void Dispatcher::push(const QPointer<ParameterConnection>& connection, float value) {
    const ParameterRecord* record = connection->record();
    if (record && record->type && record->type->getStepCount() != 0)
        value = record->type->valueOfStep(record->type->stepOf(value));
    emit connection->setValue(value);
    if (connection) connection->sendOffset();
    if (connection) connection->sendDefault();  // a slot's next module has its own
    if (connection) emit someValueChanged(connection->node(), connection->parameterIndex(), value);
}

void Dispatcher::notify(kxDSP* node, int kind, int index, float value, const void* data, int extra) {
    if (kind == DataChanged) {
        if (std::this_thread::get_id() != thread_) {  // runs at the next idle tick
            const RtPublished<std::vector<Reported>>::Reader reported(reported_);
            if (reported)
                for (const Reported& entry : *reported)
                    if (entry.source == node && entry.id == index) ++*entry.count;
            return;
        }
        for (const auto& record : Records(changeRecords_)) {
            if (record->source != node || record->id != index || record->dropped) continue;
            ++*record->count;
            record->run();
        }
    } else if (kind == ParameterSet && notifyEnabled_) {
        for (const auto& connection : connectionsWith([=](const ParameterConnection& candidate) {
                 return candidate.node() == node && candidate.parameterIndex() == index;
             }))
            if (connection) push(connection, value);
        if (listener_) listener_->notify(node, kind, index, value, data, extra);
    } else if (kind == NodeGoing) {
        nodeGoes(node);
        if (listener_) listener_->notify(node, kind, index, value, data, extra);
    }
}

void Dispatcher::poll() {
    std::erase_if(proxies_, [](const auto& proxy) { return !proxy->target(); });  // their nodes are gone
    reported_.reclaim();
    for (const auto& record : Records(changeRecords_))
        if (!record->dropped && *record->count != record->seen) record->run();
    for (const auto& record : Records(idleRecords_))
        if (!record->dropped) record->run();
}

// Records that are being walked through live on until the walk is over.
template <typename Condition>
void Dispatcher::dropRecords(Condition condition) {
    const auto drop = [&](const std::shared_ptr<NotificationRecord>& record) {
        return record->dropped = condition(*record);
    };
    if (std::erase_if(changeRecords_, drop) > 0) publish();
    std::erase_if(idleRecords_, drop);
}

void Dispatcher::disconnectObject(QObject* obj) {
    std::vector<std::unique_ptr<ParameterConnection>> dropped;
    for (auto& connection : connections_)
        if (!obj || connection->widget() == obj) dropped.push_back(std::move(connection));
    std::erase(connections_, nullptr);
    for (const auto& connection : dropped) connection->endValueChange();  // a hand may still be on it

    for (const auto& [widget, links] : actionLinks_)
        if (!obj || widget == obj)
            for (const QMetaObject::Connection& link : links) disconnect(link);
    std::erase_if(actionLinks_, [=](const auto& entry) { return !obj || entry.first == obj; });
    dropRecords([=](const NotificationRecord& record) { return !obj || record.widget == obj; });
}

void Dispatcher::nodeGoes(kxDSP* node) {
    std::erase_if(connections_, [=](const auto& connection) { return connection->node() == node; });
    dropRecords([=](const NotificationRecord& record) { return record.source == node; });
}
