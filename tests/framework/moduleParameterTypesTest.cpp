#include "framework/moduleParameterTypes.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(ModuleParameterTypes, ShowAndReadTheirValues) {
    const kxParameterTypeLin_dB send(-60, 0);
    const kxParameterTypePan pan;
    const kxParameterTypeNote note, noteOrNone(-1);
    const kxParameterTypeOff123 output("Patch", 16);
    const kxParameterTypeDelayTime delay;
    const ParameterInfoDelayTime echo;
    const kxParameterTypeDelay tap(2, false, true), syncedTap(16, true, true);
    const kxParameterTypeDelayRatio ratio;
    const kxParameterTypeLoHiBal balance;
    const kxParameterTypeW2RevT reverb;
    const kxParameterTypeCompressorRatio compressor;
    const kxParameterTypeRatioDyn3 dyn3;
    const kxParameterTypeQ q;
    const kxParameterTypeFbkDel feedbackDelay;
    const kxParameterTypeWidthAllpass width;
    const kxParameterTypeFilterHP_withOff highPass;
    const kxParameterTypeFilterLP_withOff lowPass;
    const kxParameterTypeGlide glide;
    const kxParameterTypeExpInf hold;
    const N4EnvelopeTime envelope(100);
    const N4EnvelopeTimeSync syncedEnvelope(800);
    const kxParameterTypeVowel vowel;
    const kxParameterTypeOstralWave wave("Tri");
    const kxParameterTypeWaveform waveform;
    const kxParameterTypeEQEnv eqEnvelope;
    const kxParameterTypeAttck attack;

    const struct {
        const kxParameterType& type;
        float x;
        const char *text, *unit;
        bool canBeTyped = true;
    } cases[] = {
        {send, 0, "-Inf", "dB"},
        {send, 0.9f, "-6.0", "dB"},
        {pan, 0, "L 100", ""},
        {pan, 0.5f, "<C>", ""},
        {pan, 0.75f, "R 50", ""},
        {note, 60 / 127.0f, "C3", ""},
        {note, 1, "G8", ""},
        {noteOrNone, 0, "-", ""},
        {noteOrNone, 62 / 128.0f, "C#3", ""},
        {output, 0, "Patch", ""},
        {output, 0.5f, "8", ""},
        {delay, 0.44f, "775", "ms"},
        {delay, 1, "4.00", "s"},
        {echo, 0.44f, "388", "ms"},
        {echo, 0, "1", "ms"},
        {echo, 1, "2.00", "s"},
        {tap, 0.5f, "500", "ms"},
        {tap, 1, "2.00", "s"},
        {syncedTap, 0.5f, "8.00", "/16th"},
        {ratio, 0, "50:100", "", false},
        {ratio, 1, "100:50", "", false},
        {balance, 0.25f, "75:25", "", false},
        {reverb, 0.5f, "1.9", "s"},
        {reverb, 1, "+inf", "s"},
        {compressor, 0.505f, "2.0:1", ""},
        {compressor, 1, "100:1", ""},
        {dyn3, 1, "100.0:1", ""},
        {q, 0.5f, "0.95", ""},
        {q, 1, "10.00", ""},
        {feedbackDelay, 0, "50.0", "ms"},
        {feedbackDelay, 1, "Linked", ""},
        {width, 1, "", "Off"},
        {highPass, 0, "Off", ""},
        {highPass, 1, "20.0", "kHz"},
        {lowPass, 1, "Off", ""},
        {glide, 0, "Off", ""},
        {glide, 1, "2000", "ms"},
        {hold, 0.99f, "inf", "s"},
        {envelope, 0, "0.0", "ms", false},
        {envelope, 0.5f, "1.00", "s"},
        {envelope, 1, "100.0", "s"},
        {syncedEnvelope, 0.5f, "8.00", "/16th"},
        {vowel, 1, "OO", "", false},
        {vowel, 0.5f, "EA", "", false},
        {wave, 0, "Tri", "", false},
        {wave, 0.5f, "50% Sqr", "", false},
        {wave, 0.8f, "30% Pulse", "", false},
        {waveform, 0.18f, "45%Oct 55%Sw", "", false},
        {waveform, 0.5f, "52%Sw 48%Squ", "", false},
        {eqEnvelope, 0.75f, "Freq 50%", "", false},
        {attack, 0.25f, "50% Soft", "", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + c.unit);
        EXPECT_EQ(c.type.getValueText(c.x), c.text);
        EXPECT_EQ(c.type.getUnitText(c.x), c.unit);
        if (!c.canBeTyped) continue;
        const float read = c.type.valueFromText(std::string(c.text) + c.unit, c.x);
        EXPECT_EQ(c.type.getValueText(read), c.text) << "read as " << read;
    }
    EXPECT_EQ(echo.getValueText(echo.valueFromText("1.5 s", 0)), "1.50");
    EXPECT_EQ(echo.getValueText(echo.valueFromText("200", 0)), "200");
    EXPECT_NEAR(pan.valueFromText("-30", 1), 0.35f, 1e-6f);
    EXPECT_NEAR(envelope.realValue(0.5f), 1, 1e-4);
    EXPECT_FLOAT_EQ(send.gain(1), 1);
    EXPECT_EQ(send.gain(0), 0);

    kxParameterTypeNote::middleOctave = 0;
    EXPECT_EQ(note.getValueText(60 / 127.0f), "60");
    kxParameterTypeNote::middleOctave = 3;
}

}  // namespace
