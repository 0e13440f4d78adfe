/*
 * Turns line styles into Lua scripts with GenerateScript, runs those scripts in a real Lua state
 * on a builder named ls, and compares the style that comes out with the one that went in.
 * Application joins the two halves: recording puts resources into its map, and playback fetches
 * them from that map by name, so one object has to see both. DWORD masks tell which parts of a
 * style are to be written or have been set. The last tests use the builder and the fill handle
 * directly, without Lua.
 */
#include <TovixGDI/Bitmaps.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Scripting.h>
#include <TovixGDI/Strokes.h>

#include <gtest/gtest.h>
#include <lua.hpp>

using namespace TovixGDI;
using namespace TovixRegression;
using Kernel::CPtr;
using Kernel::MakePtr;
using Builder = GDILineStyleChangeBuilder;

namespace {

// Bits 0 to 14 and bit 16. Nib angle and dash spacings share bit 16, so what it stands for depends
// on the kind of style.
constexpr DWORD everything = 0x17FFF;

// Records, and plays back in real Lua on the builder `ls`
class Application : public RecordTarget {
public:
    // The Lua state exists already, since the member has its own initializer. GetResource keeps
    // `this` as an upvalue, so the object must stay at its address while scripts run. A recorded
    // script has to choose the kind itself, because ls starts out undefined.
    Application() {
        luaL_openlibs(lua);
        LuaManager manager;
        TGDIRegisterRegressionBindings(manager);
        EXPECT_TRUE(manager.RunBindingFuncs(lua));
        EXPECT_EQ(lua_gettop(lua), 0);

        lua_pushlightuserdata(lua, this);
        lua_pushcclosure(lua, GetResource, 1);
        lua_setglobal(lua, "GetResource");
        EXPECT_EQ(Run("app = {GetResource = GetResource}; ls = "
                      "_GDILineStyleChangeBuilder(LineStyle.Style_Undefined)"),
                  "");
    }
    ~Application() override { lua_close(lua); }

    // With a name that tries to get out of its quotes
    std::optional<std::string> RecordResource(int type, const char* name, std::string_view bytes) override {
        if (refuses)
            return std::nullopt;
        // The current size makes each key unique. The text after it would close the string literal
        // and reach error('out') if the script held the name unescaped, and Run would answer that
        // error. The whole key is returned, so playback finds the entry only when the name comes
        // through the quoting unchanged.
        return resources
            .emplace(name + std::to_string(resources.size()) + "\\\")) error('out')\n1--",
                     Resource(type, std::string(bytes)))
            .first->first;
    }

    std::string Record(const CLineStyle& style, DWORD mask, int indent = 0) {
        std::string script;
        EXPECT_TRUE(Builder::GenerateScript(*this, "ls", style, mask, indent, script));
        return script;
    }

    // Answers the error.
    std::string Run(const std::string& script) {
        // Lua owns the message, so it is copied before the stack is emptied. Success gives an
        // empty string, which is what the tests compare with.
        const std::string error = luaL_dostring(lua, script.c_str()) ? lua_tostring(lua, -1) : "";
        lua_settop(lua, 0);
        return error;
    }

    Builder GetBuilder() {
        lua_getglobal(lua, "ls");
        // Copies of a builder share one style, so the result shows what the scripts did to ls.
        const Builder builder = GetLineStyleChangeBuilder(lua, -1);
        lua_pop(lua, 1);
        return builder;
    }

    std::map<std::string, Resource, std::less<>> resources;
    // When set, nothing can be stored. GenerateScript then still succeeds but leaves out the
    // pressure profile's line.
    bool                                         refuses = false;

private:
    static int GetResource(lua_State* state) {
        const auto& resources =
            static_cast<Application*>(lua_touserdata(state, lua_upvalueindex(1)))->resources;
        // The call is written app:GetResource(name), so argument 1 is the table and the name is
        // argument 2.
        const auto found = resources.find(std::string_view(luaL_checkstring(state, 2)));
        if (found == resources.end())
            return luaL_error(state, "no such resource");
        PushResource(state, found->second);
        return 1;
    }

    lua_State* lua = luaL_newstate();
};

DWORD MaskOf(const Builder& builder) {
    // Starts at 1, so that an answer of 0 proves that GetLineStyle wrote the mask.
    DWORD mask = 1;
    builder.GetLineStyle(mask);
    return mask;
}

// The curve moves into the profile and the profile into the style, so the opacity has to be set
// through the style afterwards. 1/3 has no finite decimal form, which makes it a harder value to
// carry through text than 0.25.
void GiveProfile(CLineStyle& style) {
    auto curve = std::make_unique<T2DDblCurve>();
    curve->StartCurve({0, 0.1});
    curve->AddCubic({0.3, 1}, {0.7, 1}, {1, 1 / 3.0});
    style.AssignPressureProfile(std::make_unique<CPressureProfile>(std::move(curve), u"Swelling"));
    style.GetPressureProfile()->SetScaleOpacity(0.25);
}

// Solid must stay first: LeavesOutWhatItCannotWrite takes index 0 for its pressure profile. Only
// the solid and the stroke style have a profile, so bit 0x400 yields no line for the other three.
std::vector<CPtr<CLineStyle>> MakeStyles() {
    const auto solid = MakePtr<CLineStyleSolid>();
    GiveProfile(*solid);

    const auto nib = MakePtr<CLineStyleCalligraphic>();
    nib->SetNibAngle(12345);

    const auto dashed = MakePtr<CLineStyleDashed>();
    // 1 and 65535 lie just inside the accepted range; the builder refuses 0 and 65536.
    dashed->SetSegmentSpacing({300, 1, 65535, 20});

    const auto ink = MakePtr<CLtBitmap>();
    ink->Create(32, 16, 8, Kernel::ColourOrder::Grey, {});
    const auto stroke = MakePtr<CLineStyleStroke>();
    stroke->GetStroke().SetTexture(ink.get());
    stroke->SetSeed(INT_MIN);
    stroke->SetFlow(0.625);
    stroke->SetAddInner(false);
    GiveProfile(*stroke);

    const std::vector<CPtr<CLineStyle>> styles = {solid, nib, dashed, stroke, MakePtr<CLineStyleNone>()};
    for (int i = 0; const CPtr<CLineStyle>& style : styles) {
        style->SetWidth(1234.5);
        style->SetJoinStyle(CLineStyle::Join_Beveled, 2.5);
        style->SetDrawnBeforeFill(1);
        style->SetScalable(true);
        style->SetMultiStyle(CLineStyle::Multi_ThinInnerOuter);
        style->SetIsInternalEnds(true);
        style->SetLineCap(CLineStyle::Projecting);
        style->SetEndScale(150);
        // i gives each style a different start, from VerticalLine for the solid one to
        // VerticalLine + 4 for the last.
        style->SetStartLineEnd(LineEnd::Type(LineEnd::VerticalLine + i++));
        style->SetFinishLineEnd(LineEnd::RocketHead);
        style->SetOffset(-7.25);
        style->SetInnerWidthScalar(0.25);
        style->SetOuterWidthScalar(0.75);
    }
    return styles;
}

} // namespace

TEST(Script, RebuildsEveryKindOfStyle) {
    for (const CPtr<CLineStyle>& style : MakeStyles()) {
        SCOPED_TRACE(style->GetRuntimeClassName());
        Application application;
        ASSERT_EQ(application.Run(application.Record(*style, everything)), "");

        DWORD                   mask    = 0;
        const Builder           builder = application.GetBuilder();
        const CLineStyle* const played  = builder.GetLineStyle(mask);
        ASSERT_TRUE(played);
        EXPECT_TRUE(*played == *style);
        EXPECT_EQ(played->GetOffset(), style->GetOffset());
        // 0x400 needs a profile and 0x10000 a nib angle or dashes, so these two vary by style and
        // are masked out. The rest of `everything` must be set for each kind: 0x17FFF without
        // 0x10400 is 0x7BFF.
        EXPECT_EQ(mask & ~0x10400, 0x7BFFu);
        if (const auto* stroke = dynamic_cast<const CLineStyleStroke*>(played)) {
            EXPECT_EQ(stroke->GetStroke().GetTexture(0, -1)->GetSize(), CSize(32, 16));
        }
    }
}

TEST(Script, EachBitHasItsLineAndItsClear) {
    for (const CPtr<CLineStyle>& style : MakeStyles())
        for (DWORD bit = 2; bit < everything; bit *= 2) {
            Application       application;
            const std::string line = application.Record(*style, bit);
            if (line.empty()) {
                // Only the profile, the bit for angle or dashes, and 0x8000, which `everything`
                // lacks, may come out empty.
                EXPECT_TRUE(bit & 0x18400) << bit;
                continue;
            }
            // Bit 1 is set to give ls the right kind and then cleared again, so the mask
            // afterwards holds nothing but the bit under test.
            ASSERT_EQ(application.Run(application.Record(*style, 1) + "ls:ClearLineStyle()" + line), "");
            EXPECT_EQ(MaskOf(application.GetBuilder()), bit) << line;

            // Skips the six characters of "ls:Set" and stops at the bracket: "ls:SetWidth(
            // 2.000000 )" has it at 11, and 11 - 6 = 5 characters give "Width". The angle is set
            // as PenAngle but cleared as NibAngle.
            const std::string name = line.substr(6, line.find('(') - 6);
            ASSERT_EQ(application.Run("ls:Clear" + (name == "PenAngle" ? "NibAngle" : name) + "()"), "");
            EXPECT_EQ(MaskOf(application.GetBuilder()), 0u) << line;
        }
}

TEST(Script, LeavesOutWhatItCannotWrite) {
    Application application;
    EXPECT_EQ(application.Record(CLineStyleSolid(2), 3, 1),
              "\tls:SetLineStyle( LineStyle.Style_Solid );\r\n\tls:SetWidth( 2.000000 );\r\n");
    EXPECT_EQ(application.Record(CLineStyleDashed(1, 4, 2), 0x10000), "ls:SetDashSpacings( 2, {4,2} );\r\n");
    EXPECT_EQ(application.Record(CLineStyleCalligraphic(), 0x10000),
              "ls:SetPenAngle( _TCAngleDeg100(4500) );\r\n");

    // Each of the four bits in 0x10212 meets a value that has no script form: a width that is no
    // number, a gap of 0, the halfArrow end and a cap of 9. Each line is dropped by itself, and
    // recording still succeeds.
    CLineStyleDashed odd(NAN, 5, 0);
    odd.SetStartLineEnd(LineEnd::halfArrow);
    odd.SetLineCap(CLineStyle::LineCap(9));
    EXPECT_EQ(application.Record(odd, 0x10212), "");
    EXPECT_EQ(application.Record(CLineStyleCAD(), 1), "");
    EXPECT_EQ(application.Record(CLineStyleStroke(), 0x400), "") << "without a profile";
    application.refuses = true;
    EXPECT_EQ(application.Record(*MakeStyles()[0], 0x400), "");
}

// Each sequence must count up from 0 without gaps, and each label must be a Lua expression that
// evaluates to its own value. Two names may share a value, as with 22, where the label gives
// LongFinArrow.
TEST(Script, SeesTheEnumerations) {
    EXPECT_EQ(Application().Run(
                  FormatA("local modes, ends = %d, %d", Fill::BlendModeCount, LineEnd::typeCount) + R"(
        local counts = {[Fill.EnumSequenceBlendMode] = modes, [LineStyle.EnumSequenceStyle] = 6,
                        [LineStyle.EnumSequenceJoinStyle] = 3, [LineStyle.EnumSequenceMultiStyle] = 5,
                        [LineStyle.EnumSequenceLineCap] = 4, [LineEnd.EnumSequenceType] = ends}
        for get, count in pairs(counts) do
            local sequence = get()
            assert(sequence:GetCount() == count)
            for i = 0, count - 1 do
                assert(sequence:GetValue(i) == i and load("return " .. sequence:GetLabel(i))() == i)
            end
        end
        assert(Fill.BlendErase == 16 and LineStyle.Multi_ThickOuter == 2 and LineStyle.Join_Beveled == 2)
        assert(LineEnd.EnumSequenceType():GetLabel(22) == "LineEnd.LongFinArrow" and LineEnd.LongFinishArrow == 22)
    )"),
              "");
}

TEST(Script, HostileArgumentsAreErrorsAndNothingElse) {
    Application application;
    application.resources.emplace("tree", Resource(Resource::propertyTree, "<pressureprofile Label='a'/>"));
    application.resources.emplace("junk", Resource(Resource::propertyTree, "<PressureProfile"));
    // Each script has to raise an error. 1 << 40 would become 0, a valid style, if it were cut to
    // 32 bits, and 12,5 is a decimal comma that passes two arguments. After the double delete
    // either the second call or the assert may raise.
    for (const char* script :
         {"ls:SetLineCap(4)", "ls:SetStartLineEnd(-1)", "ls:SetLineStyle(1 << 40)", "ls:SetWidth(0/0)",
          "ls:SetWidth()", "ls:SetWidth(12,5)", "ls:SetScalable(1)", "ls.SetWidth(app, 1)",
          "ls:SetNibAngle(ls)", "ls:SetDashSpacings(3, {1, 2})", "ls:SetDashSpacings(2, {1, {}})",
          "ls:SetDashSpacings(-1, {})", "Fill.EnumSequenceBlendMode():GetLabel(99)",
          "local r = app:GetResource('tree'); r:delete(); ls:SetPressureProfile(r)",
          "local b = ls:Clone(); b:delete(); b:delete(); assert(b:IsValid())",
          "local b = ls:Clone(); b:__gc(); b:SetWidth(1)"})
        EXPECT_NE(application.Run(script), "") << script;
    // A tree that cannot be read is no error, but it sets nothing. The empty mask also shows that
    // none of the failed calls above left a trace on ls.
    EXPECT_EQ(application.Run("ls:SetPressureProfile(app:GetResource('junk'))"), "");
    EXPECT_EQ(MaskOf(application.GetBuilder()), 0u);

    // Every method with every few values
    EXPECT_EQ(application.Run(R"(
        local tree, gone = app:GetResource('tree'), ls:Clone()
        gone:delete()
        local values = {0, 2, -1, 1e300, "x", true, {1, 2}, tree, gone, _TCAngleDeg100(-5), io.stdout}
        for name, method in pairs(getmetatable(ls)) do
            for kind = 0, 5 do
                for _, a in ipairs(values) do
                    for _, b in ipairs(values) do
                        pcall(method, _GDILineStyleChangeBuilder(kind), a, b, true, true, tree, tree)
                    end
                    if a ~= tree then pcall(method, a, 1) end
                end
            end
        end
        ls:SetPressureProfile(tree)
    )"),
              "");
    EXPECT_EQ(MaskOf(application.GetBuilder()), 0x400u) << "the root's name is compared without its case";
}

TEST(ChangeBuilder, ConvertsItsStyleAndKeepsToItsKind) {
    // A style beyond the known ones gives a builder with nothing set.
    EXPECT_EQ(MaskOf(Builder::Create(LineStyle::Style(7))), 0u);
    Builder builder = Builder::Create(LineStyle::Style_Solid);
    builder.SetWidth(5);
    const int good[] = {4, 2}, empty[] = {3, 0}, huge[] = {3, 65536};
    EXPECT_FALSE(builder.SetDashSpacings(2, good));

    // The copy follows later changes to builder; the clone keeps the solid style of this moment.
    const Builder shared = builder, clone = builder.Clone();
    builder.SetLineStyle(LineStyle::Style_Dashed);
    // A gap of 0, a gap of 65536 and an odd count are refused. All three calls run, since || goes
    // on as long as the answers are false, and the mask stays at kind and width.
    EXPECT_FALSE(builder.SetDashSpacings(2, empty) || builder.SetDashSpacings(2, huge) ||
                 builder.SetDashSpacings(1, good));
    EXPECT_EQ(MaskOf(builder), 3u);
    EXPECT_TRUE(builder.SetDashSpacings(2, good));
    // Must not clear the dashes, although both use bit 0x10000.
    builder.ClearNibAngle();

    DWORD mask = 0;
    // The width of 5 was set while the style was solid and survives the change to dashed.
    EXPECT_TRUE(*shared.GetLineStyle(mask) == CLineStyleDashed(5, 4, 2));
    EXPECT_EQ(mask, 0x10003u);
    EXPECT_TRUE(*clone.GetLineStyle(mask) == CLineStyleSolid(5));

    // A default builder holds no style: setters pass without effect, even SetLineStyle, and its
    // clone answers null.
    Builder none;
    none.SetWidth(1);
    none.SetLineStyle(LineStyle::Style_Solid);
    EXPECT_EQ(none.Clone().GetLineStyle(mask), nullptr);
}

TEST(FillHandle, MakesTheFillOfItsStyle) {
    std::string   classes;
    GDIFill       fill  = GDIFill::Create(FillStyle::Solid);
    const GDIFill clone = fill.Clone();
    // -1 and 10 lie just outside the valid styles and give the None fill, as 0 does. The clone
    // must still be solid after all twelve changes.
    for (int style = -1; style <= 10; ++style) {
        fill.SetFillStyle(FillStyle::Style(style));
        classes += std::string(fill.GetFill()->GetRuntimeClassName()).substr(5) + " ";
    }
    EXPECT_EQ(classes,
              "None None Solid Linear Ellipse Radial Conical Fractal ThreeColour FourColour Bitmap None ");
    EXPECT_TRUE(clone.GetFill()->IsSolid());
}
