#include "platform/common/Progress.h"

#include "platform/base/Host.h"

#include <algorithm>

namespace {

enum TaskbarState { NoProgress = 0, Normal = 2, Paused = 8 };

} // namespace

TCProgress::~TCProgress() {
    if (child)
        child->LeaveParent(false);
    if (parent && parent->GetActive() == this)
        parent->DetachChild(true); // a host's override hears of it
    if (parent)
        LeaveParent(true);
    ShowOnTaskbar(NoProgress, *this);
}

TCProgress* TCProgress::GetActive() {
    TCProgress* active = this;
    while (active->forwarding && active->child) {
        active = active->child;
        if (active->enableCount <= 0)
            return nullptr;
    }
    return active;
}

TCProgress* TCProgress::GetCounting() { return enableCount > 0 ? GetActive() : nullptr; }

int TCProgress::GetChildContribution() const {
    if (!child)
        return 0;
    const __int128 done  = int64_t(child->position) - child->lower + child->GetChildContribution();
    const int64_t  range = std::max<int64_t>(int64_t(child->upper) - child->lower, 1);
    return int(std::clamp<__int128>(done * childWeight * step / range, INT32_MIN, INT32_MAX));
}

void TCProgress::ShowOnTaskbar(int state, const TCProgress& active) const {
    if (taskbar && Host().taskbar)
        Host().taskbar(state, Clamp<uint64_t>(int64_t(active.position) - active.lower),
                       Clamp<uint64_t>(int64_t(active.upper) - active.lower));
}

void TCProgress::LeaveParent(bool complete) {
    if (complete)
        parent->position = Clamp<int>(parent->position + int64_t(parent->childWeight) * parent->step);
    parent->child       = nullptr;
    parent->childWeight = 0;
    parent->forwarding  = false;
    parent              = nullptr;
}

void TCProgress::AttachChild(TCProgress* newChild, int weight) {
    TCProgress* active = GetActive();
    if (!active || !newChild || newChild == active || newChild->parent)
        return;
    if (active->child)
        active->child->LeaveParent(false);
    active->child       = newChild;
    active->childWeight = weight;
    active->forwarding  = true;
    newChild->parent    = active;
}

void TCProgress::DetachChild(bool complete) {
    if (TCProgress* active = GetActive(); active && active->parent)
        active->LeaveParent(complete);
}

void TCProgress::SetForwarding(bool forward) {
    if (TCProgress* active = GetActive())
        active->forwarding = forward;
}

void TCProgress::Reset() {
    if (TCProgress* active = GetCounting()) {
        active->position = active->lower;
        ShowOnTaskbar(Normal, *active);
    }
}

void TCProgress::SetPercentRange(bool onTaskbar) { SetRange(0, 100, 1, onTaskbar); }

void TCProgress::SetRange(int newLower, int newUpper, int newStep, bool onTaskbar) {
    TCProgress* active = GetCounting();
    if (!active)
        return;
    active->position = active->lower = newLower;
    active->upper                    = newUpper;
    active->step                     = newStep;
    if (onTaskbar) {
        taskbar = bool(Host().taskbar);
        ShowOnTaskbar(Normal, *active);
    }
}

void TCProgress::ExtendRange(int steps) {
    if (TCProgress* active = GetCounting()) {
        active->upper = Clamp<int>(active->upper + int64_t(active->step) * steps);
        ShowOnTaskbar(Normal, *active);
    }
}

void TCProgress::Begin() { Reset(); }

void TCProgress::Complete() {
    if (TCProgress* active = GetCounting()) {
        active->position = active->upper;
        ShowOnTaskbar(Normal, *active);
    }
}

void TCProgress::StepIt() {
    if (const TCProgress* active = GetCounting())
        OffsetPos(active->step);
}

void TCProgress::OffsetPos(int distance) {
    if (TCProgress* active = GetCounting()) {
        const int64_t wanted = int64_t(active->position) + active->GetChildContribution() + distance;
        active->SetPos(std::min(Clamp<int>(wanted), active->upper));
    }
}

bool TCProgress::Disable(bool reset) {
    TCProgress* active = GetActive();
    if (!active)
        return false;
    active->enableCount = reset ? 0 : active->enableCount - 1;
    ShowOnTaskbar(Paused, *active);
    return active->enableCount > 0;
}

bool TCProgress::Enable(bool reset) {
    TCProgress* active = GetActive();
    if (!active)
        return false;
    active->enableCount = reset ? 1 : active->enableCount + 1;
    ShowOnTaskbar(Normal, *active);
    return active->enableCount > 0;
}

void TCProgress::SetLower(int value) {
    if (TCProgress* active = GetCounting())
        active->lower = value;
}

void TCProgress::SetUpper(int value) {
    if (TCProgress* active = GetCounting())
        active->upper = value;
}

void TCProgress::SetStep(int value) {
    if (TCProgress* active = GetCounting())
        active->step = value;
}

void TCProgress::SetPos(int value) {
    if (TCProgress* active = GetCounting()) {
        active->position = std::min(value, active->upper);
        ShowOnTaskbar(Normal, *active);
    }
}

ProgressSubRange::ProgressSubRange(TCProgress* whole, int weight, int steps) : parent(whole) {
    if (!parent)
        return;
    parent->AttachChild(&share, weight);
    parent->SetRange(0, steps, 1, false);
    parent->Begin();
}

ProgressSubRange::~ProgressSubRange() {
    if (!parent)
        return;
    parent->Complete();
    parent->DetachChild(true);
}
