#pragma once

#include <memory>

namespace TovixGDI {

class CCMYKColour;
class CColour;
class CHSLColour;
class CMonoColour;
class CPantoneColour;
class CRefColour;
class CRegistrationColour;
class CRGBColour;
class CTweenColour;

// Is shown every colour of an object. Kinds that it does not tell apart arrive in VisitColour.
class CColourVisitor {
public:
    virtual ~CColourVisitor() = default;

    virtual bool IsConst() const { return false; } // true: it changes nothing

    virtual void VisitColour(CColour*) {}
    virtual void VisitMonoColour(CMonoColour*);
    virtual void VisitRegistrationColour(CRegistrationColour*);
    virtual void VisitRGBColour(CRGBColour*);
    virtual void VisitHSLColour(CHSLColour*);
    virtual void VisitCMYKColour(CCMYKColour*);
    virtual void VisitPantoneColour(CPantoneColour*);
    virtual void VisitRefColour(CRefColour*);
    virtual void VisitTweenColour(CTweenColour*); // visits its two ends
};

// May put another colour in the place of the one it is shown.
class CColourReplaceVisitor : public CColourVisitor {
public:
    virtual void Replace(std::unique_ptr<CColour>&) = 0;
};

} // namespace TovixGDI
