/*
 * Checks how shader text is put together and how data for the engines is registered, by comparing
 * whole generated strings and table indexes. The first test builds text in pieces and then merges
 * function lists. The second lets two data objects share one table, then reads the kernel
 * parameters from a copy after the original was emptied.
 */
#include <kelo/gpu_source.h>

#include <gtest/gtest.h>

using namespace KUtils;

TEST(GpuSource, TextIsIndentedByLinesAndKeepsItsFunctions) {
    ShaderSource source;
    EXPECT_EQ(source.getText(), nullptr);
    source.append("{\nfloat a");
    source.indent();
    // The first piece continues an open line and gets no tab; "b;" starts a line and gets one.
    source.printf(" = %.2f;\n%s", 0.5, "b;\n\n");
    source.deindent();
    source.append(ShaderSource("}\n"));
    EXPECT_STREQ(source.getText(), "{\nfloat a = 0.50;\n\tb;\n\n}\n");

    source.addFunction("f", "one");
    ShaderSource other;
    other.addFunction("g", source);
    other.addFunction("f", "two");
    // Only "g" is new here, so "f" keeps the text "one".
    source.appendShaderSourceFunctions(other);
    source.clear();
    EXPECT_EQ(source.getNumFunctions(), 2);
    EXPECT_STREQ(source.getFunctionText(source.findFunctionIndex("f")), "one");
    EXPECT_STREQ(source.getFunctionsSource().c_str(), "one{\nfloat a = 0.50;\n\tb;\n\n}\n");
}

TEST(GpuSource, DataSharesEqualBitmapsInTheEnginesTable) {
    OCLBitmapTable table;
    OCLData first(&table), data(&table);
    const uint32_t pixels[] = {1, 2, 3, 4};
    // This takes index 0, so the indexes of data start at 1 and it lists three of the table's four
    // bitmaps.
    first.addBitmapFile("other.png", 1, 0);
    EXPECT_EQ(data.addBitmapFile("a.png", 2.2f, 1), 1);
    EXPECT_EQ(data.addBitmapFile(pixels, 2, 2, 1, "curve", 0), 2);
    EXPECT_EQ(data.addBitmapFile("a.png", 2.2f, 1), 1);
    // The same file with another gamma and other flags is a separate entry.
    EXPECT_EQ(data.addBitmapFile("a.png", 1, 2), 3);
    EXPECT_EQ(data.addBitmapFile(pixels, 2, 2, 1, "curve", 0), 2);
    EXPECT_EQ(table.count(), 4);
    EXPECT_EQ(table[2].buffer[3], 4u);
    EXPECT_EQ(data.getNumBitmapFiles(), 3);

    const float values[] = {5, 6};
    data.addFloat(1);
    EXPECT_EQ(data.addFloatArray("noise", values, 2), 1);
    EXPECT_EQ(data.getFloatArrayOffset("noise"), 1);
    EXPECT_EQ(data.getFloatArrayOffset("none"), -1);
    OCLData copy(data);
    data.freeMem();
    ShaderSource definition, call;
    EXPECT_TRUE(copy.getSource("specificParamsDefinition", definition));
    EXPECT_TRUE(copy.getSource("specParamsCallList", call));
    EXPECT_STREQ(definition.getText(), ", __global float *mtlData, __read_only image2d_t bitmap1"
                                       ", __read_only image2d_t bitmap2, __read_only image2d_t bitmap3");
    EXPECT_STREQ(call.getText(), ", mtlData, bitmap1, bitmap2, bitmap3");
    EXPECT_STREQ(copy.getBitmapIdentifier(2), "bitmap2");
    EXPECT_FALSE(copy.getSource("anything", call));
}
