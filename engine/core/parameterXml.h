// Parameters of a node as XML elements, one for each, named by their keys.
#pragma once

#include <functional>
#include <span>

#include "engine/core/XmlElement.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

// Values are normalised. A text slot holds its text, any other data slot its bytes as hexadecimal digits.
// False, with a message, when the node has no such parameter or the text isn't a value.
bool readParameter(kxDSP& node, const XmlElement& element, std::string* message);
void writeParameters(kxDSP& node, XmlElement& out, const std::function<float(int index)>& valueOf);

// What a patch keeps of a data slot; borrowed until the next call for it.
std::span<const char> savedBytes(kxDSP& node, int index);

// For a module that answers a data slot with a record that changes while its editor looks on.
class SavedSlots {
public:
    virtual ~SavedSlots() = default;
    virtual const void* getSavedData(int index, int& length) = 0;
};

void addMessage(std::string* message, const std::string& line);

}  // namespace Zov::N4
