#include "synth/CFenwrightDSP.h"

#include "framework/N4File.h"

using Zov::N4::XmlElement;

namespace {

constexpr char configuration[] = ":/PluginConfig.xml";

std::optional<XmlElement> readConfiguration() {
    const std::unique_ptr<N4File> file(N4FileOpenHook(configuration, false));
    if (!file) return {};
    std::string text(static_cast<std::size_t>(file->size()), '\0');
    text.resize(static_cast<std::size_t>(file->read(text.data(), file->size())));
    return Zov::N4::parseXml(text);
}

}  // namespace

CFenwrightDSP::CFenwrightDSP(zov::Node* parent, zovPlugin::IDSPParentInterface* host,
                             zovPlugin::IStreamInfoInterface* stream)
    : N4Instance(parent, host, stream) {
    setId(zov::InterfaceId::DspAsyncMidi);
    const std::optional<XmlElement> root = readConfiguration();
    const XmlElement* instance = root ? root->child("ConfigureN4Instance") : nullptr;
    if (const XmlElement* patch = instance ? instance->child("N4Patch") : nullptr) patch_ = createPatch(*patch);
}

bool CFenwrightDSP::send(const std::uint8_t* bytes) {
    if (sent_.push({bytes[0], bytes[1], bytes[2], 0})) return true;
    lost_ = true;
    return false;
}

void CFenwrightDSP::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    std::array<std::uint8_t, 4> message;
    while (sent_.pop(message)) {
        MidiEvent event = midiMessage(message[0], message[1], message[2]);
        midiIn(event);
    }
    // It may have been the end of a note, which would sound for ever.
    if (lost_.exchange(false)) {
        MidiEvent release = midiMessage(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        midiIn(release);
    }
    N4Instance::process(in, out, frames, flags, offset);
}
