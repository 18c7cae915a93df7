// The presets as the programs of a host. The controller offers them under InterfaceId::ProgramController.
#pragma once

class PresetBrowser;

namespace zovPlugin {

class IProgramChangeInterface {
public:
    virtual ~IProgramChangeInterface() = default;
    virtual void setProgram(int index) = 0;  // any thread; returns when the preset is loaded
    virtual int getProgram() = 0;
};

class IProgramListInterface {
public:
    virtual ~IProgramListInterface() = default;
    virtual int getProgramCount() = 0;
    // The buffer's length becomes the text's when it fits with its closing zero; false and 0 for an empty text.
    virtual bool getProgramName(int index, char* buffer, int& length) = 0;
    virtual bool getProgramPath(int index, char* buffer, int& length) = 0;
};

}  // namespace zovPlugin

class PresetPrograms : public zovPlugin::IProgramChangeInterface, public zovPlugin::IProgramListInterface {
public:
    virtual PresetBrowser& presetBrowser() = 0;

    void setProgram(int index) override;
    int getProgram() override;
    int getProgramCount() override;
    bool getProgramName(int index, char* buffer, int& length) override;
    bool getProgramPath(int index, char* buffer, int& length) override;
};
