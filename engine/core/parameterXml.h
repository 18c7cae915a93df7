// Parameters of a node as XML elements, one for each, named by their keys.
#pragma once

#include <functional>

#include "engine/core/XmlElement.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

// Values are normalised. A text slot holds its text, any other data slot its bytes as hexadecimal digits.
// False, with a message, when the node has no such parameter or the text isn't a value.
bool readParameter(kxDSP& node, const XmlElement& element, std::string* message);
void writeParameters(kxDSP& node, XmlElement& out, const std::function<float(int index)>& valueOf);

void addMessage(std::string* message, const std::string& line);
// A part with a misspelt "Children", for one, would play none without a word.
void tellOfOtherAttributes(const XmlElement& element, std::initializer_list<std::string_view> known,
                           std::string* message);

}  // namespace Zov::N4
