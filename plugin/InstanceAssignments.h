// The controllers that move parameters, and the first receiver of the host's MIDI.
#pragma once

#include <QtCore/QObject>
#include <array>
#include <atomic>
#include <optional>
#include <vector>

#include "framework/kxDSP.h"

class Router;

struct CFenwrightAssignment {
    zovPlugin::IDSPInterface* node = nullptr;
    int parameterIndex = 0;
    int mode = 0;  // only kept for files
    float minimum = 0, maximum = 1;
    int hostIndex = -1;  // of the same parameter; -1 when the host doesn't know it

    bool drives(const zovPlugin::IDSPInterface* dsp, long index) const {
        return node == dsp && parameterIndex == index;
    }
};

// Notes and controllers arrive on the audio thread, all else on the user-interface thread: it exchanges the table as a
// whole whenever something in it changes.
class InstanceAssignments final : public QObject,
                                  public zov::CInterfaceComponent,
                                  public zovPlugin::IMIDIInterface,
                                  public zovPlugin::IAssignmentTable {
    Q_OBJECT
public:
    // The host may be null. The router's root outlives the object's last call.
    InstanceAssignments(Router& router, zovPlugin::IDSPParentInterface* host);

    bool midiInFromPort(MidiEvent& event, int port, int flag) override;  // no controller applies without the flag
    bool midiIn(MidiEvent& event) override;
    void pollObserver() override;
    const void* pendingData(int& length) override;

    void append(int controller, zovPlugin::IDSPInterface* node, int parameter) override;

    // The next usable controller drives the parameter, in place of those that did.
    void learn(zovPlugin::IDSPInterface* node, int parameter);
    void learnKey(zovPlugin::IDSPInterface* node, int parameter);  // the next note sets it once
    struct Found {
        int controller;
        CFenwrightAssignment assignment;
    };
    std::optional<Found> find(const zovPlugin::IDSPInterface* node, int parameter) const;  // the first one
    void forget(const zovPlugin::IDSPInterface* node, int parameter);                      // the first one
    void setRange(const zovPlugin::IDSPInterface* node, int parameter, float minimum, float maximum);

    QByteArray saveAssignments() const;
    bool loadAssignments(const QByteArray& bytes);  // false, with the table as it was, unless all of it can be read

    void setChanged();  // by the user: the session and the list of last assignments have to be saved
    bool changed() const { return changed_; }

    struct Target {
        zovPlugin::IDSPInterface* node = nullptr;
        int parameterIndex = -1;
    };
    Target takeLastApplied() { return std::exchange(lastApplied_, {}); }  // what a controller moved last

signals:
    void programChange(int index);

private:
    // By controller. The last four are for files only.
    using Table = std::array<std::vector<CFenwrightAssignment>, 132>;
    // A parameter that waits for its controller or note.
    struct Learn {
        CFenwrightAssignment assignment;
        bool fromKey = false;
        std::atomic<int> source{-1};  // set by the audio thread, which has applied it by then
    };

    CFenwrightAssignment newAssignment(zovPlugin::IDSPInterface* node, int parameter) const;
    void beginLearning(zovPlugin::IDSPInterface* node, int parameter, bool fromKey);
    bool handleControlChange(const MidiEvent& event);
    bool handleKeyLearn(const MidiEvent& event);
    void applyAssignment(const CFenwrightAssignment& assignment, float share);
    void bindLearned();
    template <typename Change>
    void changeFirst(const zovPlugin::IDSPInterface* node, int parameter, Change change);

    Router& router_;
    zovPlugin::IDSPParentInterface* const host_;
    RtPublished<const Table> table_{std::make_unique<const Table>()};
    RtPublished<Learn> learn_;
    SpscRing<Target, 128> applied_;  // more than controllers can send between two ticks
    Target lastApplied_;
    std::atomic<int> pendingProgram_{-1};
    Relaxed<int> blockedTicks_ = 0;
    int pedal_ = 0;  // its last value, for the audio thread: many pedals send all positions on their way
    bool changed_ = false;
};
