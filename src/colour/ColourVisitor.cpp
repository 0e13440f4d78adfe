/*
 * Brings the visits of the separate colour types together in VisitColour, so that a visitor can
 * treat them in one place. A tween goes another way: it hands the visitor on to its contents, and
 * VisitColour is not called here for the tween itself.
 */
#include "src/colour/ColourVisitor.h"

#include "src/colour/CMYKColour.h"
#include "src/colour/HSLColour.h"
#include "src/colour/MonoColour.h"
#include "src/colour/PantoneColour.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RefColour.h"
#include "src/colour/RegistrationColour.h"
#include "src/colour/TweenColour.h"

namespace TovixGDI {

void CColourVisitor::VisitMonoColour(CMonoColour* colour) { VisitColour(colour); }
void CColourVisitor::VisitRegistrationColour(CRegistrationColour* colour) { VisitColour(colour); }
void CColourVisitor::VisitRGBColour(CRGBColour* colour) { VisitColour(colour); }
void CColourVisitor::VisitHSLColour(CHSLColour* colour) { VisitColour(colour); }
void CColourVisitor::VisitCMYKColour(CCMYKColour* colour) { VisitColour(colour); }
void CColourVisitor::VisitPantoneColour(CPantoneColour* colour) { VisitColour(colour); }
void CColourVisitor::VisitRefColour(CRefColour* colour) { VisitColour(colour); }
// The tween must not be null, since it is used here and not merely passed on.
void CColourVisitor::VisitTweenColour(CTweenColour* colour) { colour->ContentsAccept(this); }

} // namespace TovixGDI
