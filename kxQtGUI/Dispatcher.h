// Binds the widgets of one editor to the engine.
#pragma once

#include <QObject>
#include <QPoint>
#include <QPointer>
#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "framework/kxDSP.h"
#include "framework/realtime.h"
#include "kxQtGUI/Notification.h"

class ParameterConnection;
class QEvent;
class QWidget;

// A widget's property "target" lists what it is bound to, separated by "|"; paths start at the root node:
//   node/key         a parameter: values travel both ways
//   node/Action      an action, run by a click; with "Untriggering" in its name it lasts from press to release
//   node/user:id     a data item of a node, shown whenever it changes; the id is a number or up to four characters
//   node/idle:id     the same at every idle tick
// Lives on the user-interface thread; only data items may be reported by others.
class Dispatcher : public QObject, public kxObserver {
    Q_OBJECT
public:
    explicit Dispatcher(zov::Node* root);
    ~Dispatcher() override;

    void setFactory(std::unique_ptr<UserNotificationFactory> factory) { factory_ = std::move(factory); }
    void setListener(kxObserver* listener) { listener_ = listener; }  // hears of parameters and of nodes that go

    // Whether the last part of the text bound a parameter or a data item. The proxy, when given, is pointed at the
    // bound parameter's node.
    virtual bool connectTarget(QObject* widget, const std::string& target, kxDSPProxy* proxy = nullptr,
                               int* parameterIndex = nullptr);

    virtual void setAutomationState(zovPlugin::IDSPInterface* dsp, int parameterIndex, int state);
    virtual void pushAllValues();
    std::vector<kxDSP::kxParameter> getConnectedParameters(QObject* widget) const;

    // Runs the notification when the source reports that the data item has changed, but not yet now.
    void registerNotification(QObject* widget, zovPlugin::IDSPInterface* source, int id,
                              std::unique_ptr<Notification> notification);

    void notify(kxDSP* node, int kind, int index, float value, const void* data, int extra) override;
    void poll() override;

signals:
    void beginValueChange(zovPlugin::IDSPInterface* dsp, long parameterIndex);
    void endValueChange(zovPlugin::IDSPInterface* dsp, long parameterIndex);
    void valueChanged(zovPlugin::IDSPInterface* dsp, long parameterIndex, float value);  // by a widget; already stored
    void contextMenuRequested(zovPlugin::IDSPInterface* dsp, long parameterIndex, QPoint pos);
    void displayValueRequested(zovPlugin::IDSPInterface* dsp, long parameterIndex, float value);
    void automationStateRequested(zovPlugin::IDSPInterface* dsp, long parameterIndex);       // just bound
    void someValueChanged(zovPlugin::IDSPInterface* dsp, long parameterIndex, float value);  // sent to widgets
    void stateChanged();

public slots:
    void disconnectObject(QObject* obj);  // null: every widget
    void idle() { poll(); }
    void disableNotify() { notifyEnabled_ = false; }  // the engine's values wait
    void enableNotify();

private:
    struct NotificationRecord;
    using Records = std::vector<std::shared_ptr<NotificationRecord>>;
    struct Reported {  // what other threads see of a record
        const zovPlugin::IDSPInterface* source;
        int id;
        std::shared_ptr<std::atomic<int>> count;
    };

    bool connectPart(QObject* widget, const std::string& part, kxDSPProxy* proxy, int* parameterIndex);
    void connectParameter(QObject* widget, const kxDSP::kxParameter& parameter);
    void connectAction(QObject* widget, Action* action, bool held);
    void observe(kxDSP* node);
    void push(const QPointer<ParameterConnection>& connection, float value);
    template <typename Condition>
    std::vector<QPointer<ParameterConnection>> connectionsWith(Condition condition) const;
    template <typename Condition>
    void dropRecords(Condition condition);
    void nodeGoes(kxDSP* node);
    void publish();

    zov::Node* const root_;
    const std::thread::id thread_ = std::this_thread::get_id();
    std::vector<std::unique_ptr<kxDSPProxy>> proxies_;  // one for each node that something is bound to
    kxObserver* listener_ = nullptr;
    std::vector<std::unique_ptr<ParameterConnection>> connections_;
    std::map<QObject*, std::vector<QMetaObject::Connection>> actionLinks_;  // by widget
    Records changeRecords_, idleRecords_;
    RtPublished<std::vector<Reported>> reported_;
    std::unique_ptr<UserNotificationFactory> factory_;
    bool notifyEnabled_ = true;
};

// The one that stands in the property "dispatcher" of the widget or of the nearest ancestor that has one.
Dispatcher* findDispatcher(QWidget* widget);

// For a widget's event(): binds it anew when its target has changed. Whether it is bound now. Proxy and index as in
// connectTarget().
bool bindToTarget(QWidget* widget, QEvent& event, kxDSPProxy* proxy = nullptr, int* parameterIndex = nullptr);
