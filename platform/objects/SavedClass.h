#pragma once

struct CRuntimeClass;

// Logs once for a class, of which an object is saved, that none can be read: another class has the name.
void NoteSaved(const CRuntimeClass&);
