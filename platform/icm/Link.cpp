#include "platform/icm/Link.h"

#include "platform/base/Freeing.h"

#include <lcms2_plugin.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace TovixICM {

namespace {

using Stages = std::vector<Stage>;

// False: a curve leaps, as the inverse of a film curve with a flat top does at white. Beside the leap the
// last bit of the input decides over many levels, so no samples can stand for the curve.
bool AddCurves(const cmsStage* stage, Stages& stages) {
    constexpr float largestStep = 2.0f / 255;

    const auto&     data = *static_cast<const _cmsStageToneCurvesData*>(cmsStageData(stage));
    const std::span curves(data.TheCurves, data.nCurves);
    if (std::ranges::all_of(curves, cmsIsToneCurveLinear))
        return true;

    Curves     sampled(int(curves.size()),
                       [&](int channel, float value) { return cmsEvalToneCurveFloat(curves[channel], value); });
    const auto leaps = [](float from, float to) { return std::abs(to - from) > largestStep; };
    for (const std::vector<float>& samples : sampled.samples)
        if (std::ranges::adjacent_find(samples, leaps) != samples.end())
            return false;
    stages.push_back(std::move(sampled));
    return true;
}

void AddMatrix(const cmsStage* stage, Stages& stages) {
    const auto& data = *static_cast<const _cmsStageMatrixData*>(cmsStageData(stage));
    Matrix      matrix;
    for (int row = 0; row < 3; ++row) {
        std::copy_n(data.Double + 3 * row, 3, matrix.factor[row]);
        matrix.offset[row] = data.Offset ? data.Offset[row] : 0;
    }
    if (Matrix* previous = stages.empty() ? nullptr : std::get_if<Matrix>(&stages.back()))
        *previous = previous->Then(matrix);
    else
        stages.push_back(matrix);
}

bool AddGrid(const cmsStage* stage, Stages& stages) {
    const auto&            data  = *static_cast<const _cmsStageCLutData*>(cmsStageData(stage));
    const cmsInterpParams& shape = *data.Params;

    Grid grid;
    grid.points.assign(shape.nSamples, shape.nSamples + shape.nInputs);
    grid.trilinear = shape.dwFlags & CMS_LERP_FLAGS_TRILINEAR;
    if (grid.points.size() < 3 || std::ranges::min(grid.points) < 2 || !data.Tab.T)
        return false;

    grid.nodes.resize(data.nEntries / shape.nOutputs);
    for (size_t i = 0; i < data.nEntries; ++i)
        grid.nodes[i / shape.nOutputs][i % shape.nOutputs] =
            data.HasFloatValues ? data.Tab.TFloat[i] : data.Tab.T[i] / 65535.0f;
    stages.push_back(std::move(grid));
    return true;
}

// False: none of our stages does what this one does.
bool AddStage(const cmsStage* stage, Stages& stages) {
    const int inputs  = int(cmsStageInputChannels(stage));
    const int outputs = int(cmsStageOutputChannels(stage));
    if (std::min(inputs, outputs) < 3 || std::max(inputs, outputs) > maxChannels)
        return false;

    switch (cmsStageType(stage)) {
    case cmsSigIdentityElemType:
        return true;
    case cmsSigCurveSetElemType:
        return AddCurves(stage, stages);
    case cmsSigMatrixElemType:
        if (inputs != 3 || outputs != 3)
            return false;
        AddMatrix(stage, stages);
        return true;
    case cmsSigCLutElemType:
        return AddGrid(stage, stages);
    case cmsSigXYZ2LabElemType:
        stages.push_back(XyzToLab());
        return true;
    case cmsSigLab2XYZElemType:
        stages.push_back(LabToXyz());
        return true;
    default:
        return false;
    }
}

// Empty: it cannot be taken over.
Stages TakeOver(const cmsPipeline* pipeline) {
    Stages stages;
    for (const cmsStage* stage = cmsPipelineGetPtrToFirstStage(pipeline); stage; stage = cmsStageNext(stage))
        if (!AddStage(stage, stages))
            return {};
    return stages;
}

// One transform of lcms2, in a context of its own
class Engine {
public:
    explicit Engine(const Recipe&);

    bool   IsLinked() const { return bool(transform); }
    Stages TakeOverStages() const { return pipeline ? TakeOver(pipeline.get()) : Stages(); }
    void   Apply(Block&) const;

private:
    template <class Handle, auto release>
    using Owner = std::unique_ptr<std::remove_pointer_t<Handle>, Freeing<release>>;

    using OpenedProfile = Owner<cmsHPROFILE, cmsCloseProfile>;

    static Engine& Of(cmsContext context) { return *static_cast<Engine*>(cmsGetContextUserData(context)); }

    static void* Reallocate(cmsContext context, void* block, cmsUInt32Number size) {
        return size <= Of(context).largestBlock ? std::realloc(block, size) : nullptr;
    }

    static cmsBool OnLinked(_cmsTransform2Fn*, void**, _cmsFreeUserDataFn*, cmsPipeline**, cmsUInt32Number*,
                            cmsUInt32Number*, cmsUInt32Number* flags);

    void          CreateContext();
    OpenedProfile Open(const HPROFILE&) const;

    int    inputs, outputs;
    size_t largestBlock; // a table that claims more than its profile can hold gets no memory

    Owner<cmsContext, cmsDeleteContext>      context;
    Owner<cmsPipeline*, cmsPipelineFree>     pipeline;
    Owner<cmsHTRANSFORM, cmsDeleteTransform> transform;
};

cmsUInt32Number EngineIntent(DWORD intent) {
    switch (intent) {
    case LCS_GM_BUSINESS:
        return INTENT_SATURATION;
    case LCS_GM_GRAPHICS:
        return INTENT_RELATIVE_COLORIMETRIC;
    case LCS_GM_ABS_COLORIMETRIC:
        return INTENT_ABSOLUTE_COLORIMETRIC;
    default:
        return INTENT_PERCEPTUAL;
    }
}

// Four words a colour, whatever the space
cmsUInt32Number EngineFormat(int channels) { return channels == 4 ? TYPE_CMYK_16 : TYPE_RGBA_16; }

Engine::Engine(const Recipe& recipe) : inputs(ChannelsOf(recipe.from)), outputs(ChannelsOf(recipe.to)) {
    constexpr size_t engineTables = 4 << 20;
    largestBlock = engineTables + 4 * std::max({Bytes(recipe.from).size(), Bytes(recipe.to).size(),
                                                Bytes(recipe.proof).size()});
    CreateContext();

    const OpenedProfile from  = Open(recipe.from);
    const OpenedProfile to    = Open(recipe.to);
    const OpenedProfile proof = Open(recipe.proof);
    if (!from || !to || bool(proof) != bool(recipe.proof))
        return;

    const cmsUInt32Number flags = cmsFLAGS_NOCACHE | (proof ? cmsFLAGS_SOFTPROOFING : 0) |
                                  (recipe.blackPointCompensation ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0) |
                                  (recipe.gamutCheck ? cmsFLAGS_GAMUTCHECK : 0);
    transform.reset(cmsCreateProofingTransformTHR(
        context.get(), from.get(), EngineFormat(inputs), to.get(), EngineFormat(outputs), proof.get(),
        EngineIntent(recipe.intent), INTENT_RELATIVE_COLORIMETRIC, flags));
    if (recipe.gamutCheck) // the check is no step of the pipeline
        pipeline.reset();
}

void Engine::CreateContext() {
    constexpr cmsUInt32Number version = 2080; // of the plug-in interface

    cmsPluginTransform observer{{cmsPluginMagicNumber, version, cmsPluginTransformSig, nullptr}};
    observer.factories.xform = OnLinked;

    cmsPluginMemHandler memory{{cmsPluginMagicNumber, version, cmsPluginMemHandlerSig, &observer.base}};
    memory.MallocPtr = [](cmsContext owner, cmsUInt32Number size) {
        return Reallocate(owner, nullptr, size);
    };
    memory.ReallocPtr = Reallocate;
    memory.FreePtr    = [](cmsContext, void* block) { std::free(block); };

    context.reset(cmsCreateContext(&memory, this));
    if (!context)
        throw std::bad_alloc();
}

Engine::OpenedProfile Engine::Open(const HPROFILE& profile) const {
    const std::span<const BYTE> bytes = Bytes(profile);
    return OpenedProfile(profile ? cmsOpenProfileFromMemTHR(context.get(), bytes.data(), bytes.size())
                                 : nullptr);
}

// Transforms that the engine makes for itself, to find black points, pass here too, but before ours.
cmsBool Engine::OnLinked(_cmsTransform2Fn*, void**, _cmsFreeUserDataFn*, cmsPipeline** linked,
                         cmsUInt32Number*, cmsUInt32Number*, cmsUInt32Number* flags) {
    Of(cmsGetPipelineContextID(*linked)).pipeline.reset(cmsPipelineDup(*linked));
    *flags |= cmsFLAGS_NOOPTIMIZE;
    return FALSE;
}

void Engine::Apply(Block& block) const {
    WORD colours[Block::capacity][maxChannels];
    for (int i = 0; i < block.count; ++i)
        for (int channel = 0; channel < inputs; ++channel)
            colours[i][channel] = WORD(ClampToUnit(block.channel[channel][i]) * 65535 + 0.5f);
    cmsDoTransform(transform.get(), colours, colours, block.count);
    for (int i = 0; i < block.count; ++i)
        for (int channel = 0; channel < outputs; ++channel)
            block.channel[channel][i] = colours[i][channel] / 65535.0f;
}

} // namespace

bool Recipe::operator==(const Recipe& other) const {
    return intent == other.intent && blackPointCompensation == other.blackPointCompensation &&
           gamutCheck == other.gamutCheck && blackInkStays == other.blackInkStays &&
           HaveSameBytes(from, other.from) && HaveSameBytes(to, other.to) &&
           HaveSameBytes(proof, other.proof);
}

int ChannelsOf(const HPROFILE& profile) {
    const DWORD space = Space(profile);
    return space == Signature("RGB ") ? 3 : space == Signature("CMYK") ? 4 : 0;
}

std::vector<Stage> Link(const Recipe& recipe) {
    if (!ChannelsOf(recipe.from) || !ChannelsOf(recipe.to))
        return {};
    const auto engine = std::make_shared<Engine>(recipe);
    if (!engine->IsLinked())
        return {};
    Stages stages = engine->TakeOverStages();
    if (stages.empty())
        stages.push_back(Custom{[engine](Block& block) { engine->Apply(block); }});
    return stages;
}

} // namespace TovixICM
