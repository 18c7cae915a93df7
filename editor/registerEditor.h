#pragma once

void registerEditor();  // lets the plug-in object build what this folder holds
