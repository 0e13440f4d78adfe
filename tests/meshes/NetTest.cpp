/*
 * Checks projective maps and the geometry of mesh nets, with nets small enough for the wanted
 * values to be worked out by hand. The net tests build their own net, bend it by moving nodes,
 * then change its lines or ask its patches for points. Nodes are placed in the net's own units,
 * where an unbent net fills 0 to 1 both ways, and found points are compared by their distance from
 * the wanted ones.
 */
#include "tests/meshes/Nets.h"

namespace test {
namespace {

using Node = T2DMesh_Node;

void ExpectAt(T2DDblPoint found, T2DDblPoint wanted, double tolerance = 1e-9) {
    EXPECT_LE(found.Distance(wanted), tolerance) << found.x << ", " << found.y;
}

TEST(Projective, TheInferredMapTakesFourCornersOntoFour) {
    const T2DDblQuad from({10, 20}, {300, 5}, {280, 190}, {-15, 240}),
        to({0, 0}, {100, 30}, {90, 50}, {20, 200});
    T2DMatrix3x3 matrix;
    // The target quad comes first: the loop then takes the corners of `from` to those of `to`.
    ASSERT_TRUE(matrix.Infer(to, from));
    for (int corner = 0; corner < 4; ++corner)
        ExpectAt(matrix.LinearMult(from[corner]), to[corner]);
    // Three corners of this source lie on one line, so there is no map to infer.
    EXPECT_FALSE(matrix.Infer(to, T2DDblQuad({0, 0}, {1, 1}, {2, 2}, {0, 5})));
    ASSERT_TRUE(matrix.Infer(from, from));
    EXPECT_TRUE(matrix.IsIdentity(1e-9));
    EXPECT_TRUE(from.IsConvex());
    EXPECT_FALSE(T2DDblQuad({0, 0}, {9, 0}, {2, 2}, {0, 9}).IsConvex());

    const T2DLtGeneral first(1, 2, 3, 4, 5, 6), second = T2DLtRotate(3000);
    ExpectAt((T2DMatrix3x3(first) * T2DMatrix3x3(second)).LinearMult({7, 8}),
             (first + second).ApplyTo(T2DDblPoint(7, 8)));
}

TEST(Net, ACurvesBoxIsThatOfItsPoints) {
    T2DMesh_Net net(1);
    // The handle goes up to -0.9, but the curve reaches only 4/9 of that, at t = 1/3. A box around
    // the handles would have its top at -0.9.
    net.MoveNode(net.GetFirstNode()->GetNode(Mesh_NextCol), {1.0 / 3, -0.9});
    EXPECT_NEAR(net.GetBBox().top, -0.4, 1e-12); // 3 (2/3)^2 (1/3) of it
    EXPECT_EQ(net.GetBBox().right, 1);
    EXPECT_FALSE(net.IsSimpleLinearMesh());
    net.Reinit();
    EXPECT_TRUE(net.IsSimpleLinearMesh());
}

TEST(Net, IteratorsVisitJunctionsRowByRowAndThenControlNodes) {
    T2DMesh_Net net;
    ASSERT_TRUE(net.Create(1, 2));
    std::string         kinds;
    T2DMesh_IteratorAll all(net);
    for (all.GotoFirst(); all.GetNode(); all.GotoNext(true, true))
        kinds += all.GetNode()->IsJunction() ? 'J' : all.GetNode()->GetNode(Mesh_NextCol) ? 'r' : 'c';
    // The 2 rows of 2 curves with 2 handles make 8 r, and the 3 columns of 1 curve make 6 c.
    EXPECT_EQ(kinds, "JJJJJJrrrrrrrrcccccc");

    T2DMesh_IteratorRow row(net, 1);
    // Row 1 begins at junction 3; as the first flag is false, the handles are passed over and the
    // next stop is junction 4.
    EXPECT_EQ(row.GotoNext(false, true), net.GetJunctions()[4]);
    EXPECT_EQ(row.GotoNext(true, true)->GetNeighbourJunction(), net.GetJunction(1, 1));
    // A refused size leaves the former net in place, hence still two columns.
    EXPECT_FALSE(net.Create(0, 1) || net.Create(70000, 1) || net.Create(60000, 60000));
    EXPECT_EQ(net.GetColCount(), 2);
}

TEST(Net, InsertingLinesMovesNoPointAndDeletingThemRestoresIt) {
    for (const Mesh_Direction direction : meshDirections) {
        T2DMesh_Net net(2);
        Shake(net, 0.2);
        const T2DMesh_Net   before = net;
        Node* const         middle = net.GetJunction(1, 1);
        // Made before the insertion: afterwards a patch from the same node ends at 0.3 and 0.8, so
        // 0.5 and 0.25 of it are 0.15 and 0.2 of this one.
        const T2DMesh_Patch whole(middle, direction);
        ASSERT_TRUE(net.InsertSplines(middle, direction, 0.3, 0.8));
        ASSERT_EQ(net.GetJunctions().size(), 16u);
        ExpectAt(T2DMesh_Patch(middle, direction).Evaluate(0.5, 0.25), whole.Evaluate(0.15, 0.2), 1e-12);

        // The new junction lies at 0.3, 0.8 of the old patch, and halfway from there to the far
        // corner is 0.65, 0.9. The CPtr keeps the node alive once its lines are deleted.
        const CPtr<Node> added =
            middle->GetJunction(direction)->GetJunction(T2DMesh_Patch::GetCrossDirection(direction));
        ExpectAt(T2DMesh_Patch(added.get(), direction).Evaluate(0.5, 0.5), whole.Evaluate(0.65, 0.9), 1e-12);
        EXPECT_EQ(added->GetSmoothness(), Node::TangentContinuous);

        ASSERT_TRUE(net.DeleteSplines(added.get(), true));
        EXPECT_EQ(added->GetNode(Mesh_NextCol), nullptr);
        ASSERT_EQ(net.GetNodes().size(), before.GetNodes().size());
        for (size_t i = 0; i < net.GetNodes().size(); ++i)
            ExpectAt(net.GetNodes()[i]->GetPosition(), before.GetNodes()[i]->GetPosition());
    }
}

// A click just beyond the end of a curve asks for such a line.
TEST(Net, NoLineComesOnTopOfAnother) {
    T2DMesh_Net net(1);
    // As a double, 1 - 1e-15 still differs from 1, so a bare test for the two ends would let it
    // in.
    for (const double t : {0.0, 1e-13, 1 - 1e-15, 1.0})
        EXPECT_FALSE(net.InsertSpline(net.GetFirstNode(), Mesh_NextCol, t)) << t;
    EXPECT_EQ(net.GetColCount(), 1);
}

TEST(Net, BordersGoOnlyFromANetThatIsNotFixedAndKeepsAPatch) {
    T2DMesh_Net fixed(2);
    EXPECT_FALSE(fixed.DeleteSpline(fixed.GetFirstNode(), Mesh_NextCol));
    EXPECT_FALSE(fixed.InsertSpline(fixed.GetFirstNode(), Mesh_NextCol, 1));
    EXPECT_FALSE(fixed.InsertSpline(fixed.GetFirstNode(), Mesh_PrevCol, 0.5));

    const auto loose = MakeWarp({0, 0, 900, 600});
    ASSERT_TRUE(loose->DeleteSplines(loose->GetJunction(0, 1), false)); // only the line that ends there
    EXPECT_EQ(CSize(loose->GetColCount(), loose->GetRowCount()), CSize(2, 2));
    EXPECT_FALSE(loose->GetJunction(2, 2)->IsVital());
    ASSERT_TRUE(loose->DeleteSplines(loose->GetJunction(2, 2), false));
    EXPECT_TRUE(loose->GetFirstNode()->IsVital());
    EXPECT_FALSE(loose->DeleteSplines(loose->GetFirstNode(), false));

    CPoint point(450, 200); // what is left is as unbent as it was
    loose->ApplyTo(&point, 1);
    EXPECT_EQ(point, CPoint(450, 200));
}

TEST(Net, ControlNodesAreTiedAsTheirJunctionSays) {
    // The handle moves to 0.3, 0.4 from its junction, a length of 0.5. Continuous mirrors that
    // whole; TangentContinuous turns the opposite handle but keeps its length of 1/6, so x is 0.5
    // - 0.6 / 6 = 0.4; Free leaves it where it was.
    const std::pair<Node::Smoothness, T2DDblPoint> cases[] = {{Node::Continuous, {0.2, 0.1}},
                                                              {Node::TangentContinuous, {0.4, 0.5 - 0.4 / 3}},
                                                              {Node::Free, {1.0 / 3, 0.5}}};
    for (const auto& [smoothness, opposite] : cases) {
        T2DMesh_Net net(2);
        Node* const middle = net.GetJunction(1, 1);
        middle->SetSmoothness(smoothness);
        net.MoveNodeWithSmoothness(middle->GetNode(Mesh_NextCol), {0.8, 0.9});
        ExpectAt(middle->GetNode(Mesh_PrevCol)->GetPosition(), opposite);
        // Handles go along with their junction, here by 0.1, and a move to NaN changes nothing.
        net.MoveNodeWithSmoothness(middle, {0.6, 0.5});
        net.MoveNodeWithSmoothness(middle, {NAN, 0});
        ExpectAt(middle->GetNode(Mesh_NextCol)->GetPosition(), {0.9, 0.9});
    }
}

TEST(Net, HandlesComeIntoLineAndKeepTheirLengths) {
    T2DMesh_Net net(2);
    Node *const middle = net.GetJunction(1, 1), *const left = middle->GetNode(Mesh_PrevCol),
                *const right = middle->GetNode(Mesh_NextCol);
    net.MoveNode(left, {0.2, 0.5});
    net.MoveNode(right, {0.5, 0.9});
    net.MoveNodesTangentCts(middle, left, right);
    // Both handles turn parallel to the line from left to right, which is 0.3, 0.4, or 0.6, 0.8 at
    // length one. Their own lengths stay 0.3 and 0.4.
    ExpectAt(left->GetPosition(), {0.5 - 0.3 * 0.6, 0.5 - 0.3 * 0.8});
    ExpectAt(right->GetPosition(), {0.5 + 0.4 * 0.6, 0.5 + 0.4 * 0.8});
}

TEST(Net, PointsOfPatchesAndCurvesAreFoundAgain) {
    T2DMesh_Net net(1);
    Shake(net, 0.15, 5);
    const T2DMesh_Patch patch(net.GetFirstNode(), Mesh_NextCol);
    double              u = 0, v = 0;
    for (const double atU : {0.0, 0.03, 0.37, 0.99, 1.0})
        for (const double atV : {0.0, 0.21, 0.8, 1.0}) {
            ASSERT_TRUE(patch.IsPointInPatch1(patch.Evaluate(atU, atV), u, v, 1e-9)) << atU << " " << atV;
            ExpectAt({u, v}, {atU, atV}, 1e-7);
            ASSERT_TRUE(patch.GetCurveAtV(atV).IsPointOnCurve2(patch.Evaluate(atU, atV), u, 1e-9));
            EXPECT_NEAR(u, atU, 1e-7);
        }
    // This point is some 0.02 outside the patch: beyond a tolerance of 1e-3, but within one of
    // 0.05.
    EXPECT_FALSE(patch.IsPointInPatch1(patch.Evaluate(0.5, -0.02), u, v, 1e-3));
    EXPECT_TRUE(patch.IsPointInPatch1(patch.Evaluate(0.5, -0.02), u, v, 0.05));
    // Part 1 has the larger u and the smaller v: 0.5 + 0.5 / 2 is 0.75, and 0.2 / 2 is 0.1.
    ExpectAt(patch.Subdivide()[1].Evaluate(0.5, 0.2), patch.Evaluate(0.75, 0.1));
    EXPECT_DOUBLE_EQ(T2DMesh_Net::ExtendQuadratic({1, 1}, {2, 4}, {3, 9}, 5), 25);
}

} // namespace
} // namespace test
