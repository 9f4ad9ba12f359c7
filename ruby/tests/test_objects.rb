# The native objects that scripts of both languages can make.

require_relative "bridge_test"

class WrappingTest < BridgeTest
  def test_wrong_receivers_and_arguments
    assert_refused("invalid self") { Class.new(Kelo::QImage).new }
    assert_refused("invalid self") { Kelo::DefIntListParam.allocate.appendInt(1) }
    assert_refused("invalid self") { Kelo.createMesh("/mesh", *[Kelo::VectorTable.new] * 6, false) }
    assert_raises(TypeError) { Kelo::DefVectorListParam.new(5) }
    assert_raises(TypeError) { vector_list("vertices", [[1, "2", 3]]) }
    assert_raises(RangeError) { int_list("faces", [2**31]) }
    [-1, 1].each { |index| assert_raises(IndexError) { vector_table([[0, 0, 0]]).setVector(index, 0, 0, 0) } }
    [int_list("a", []), vector_list("b", []), vector_table([])].each do |list|
      assert_raises(ArgumentError) { list.setCount(-1) }
    end
  end
end

class NodeGraphTest < BridgeTest
  # a and b under the root, c under both, d under c
  def diamond
    graph = Kelo::NodeGraph.new
    [[0, nil, :root], [1, 0, :a], [2, 99, :b], [3, 1, :c], [3, 1, :c], [4, 3, :d]].each { graph.addNode(*_1) }
    graph.addChildToNode(2, 3)
    graph
  end

  def test_finding
    graph = diamond
    assert_equal %i[a c d b c d], graph.preorder
    assert_equal [:c, %i[a b], [:d]], [graph.findNode(3), graph.findParentsForNode(3), graph.findChildrenForNode(3)]
    assert_equal [nil] * 3, [graph.findNode(9), graph.findParentsForNode(9), graph.findChildrenForNode(9)]
    assert_equal [%i[root a c], %i[root b c]], graph.depthFirstSearch(3)
    assert_equal [%i[root a c d], %i[root b c d]], graph.depthFirstSearchLeaf
    empty = Kelo::NodeGraph.new
    assert_equal [[], [], nil], [empty.preorder, empty.depthFirstSearchLeaf, empty.pruneDeadItems]
  end

  def test_a_node_goes_with_its_last_parent
    graph = diamond
    graph.removeNode(1, 0)
    assert_equal [%i[b c d], [:b], nil], [graph.preorder, graph.findParentsForNode(3), graph.findNode(1)]
    graph.removeNodeChildren(0)
    assert_equal [[[:root]], nil], [graph.depthFirstSearchLeaf, graph.findNode(4)]
  end

  def test_cycles_and_false_parents_are_refused
    graph = diamond
    graph.addNode(0, nil, :root)
    graph.addNode(0, 4, :root)
    [[4, 1], [4, 4], [3, 3]].each { graph.addChildToNode(*_1) }
    [[0, 1], [4, 1]].each { graph.removeNode(*_1) }
    assert_equal diamond.depthFirstSearchLeaf, graph.depthFirstSearchLeaf
  end

  def test_a_deep_graph_keeps_its_keys_and_values
    graph = Kelo::NodeGraph.new
    keys = Array.new(100_000) { Object.new }
    keys.each_with_index { |key, i| graph.addNode(key, keys[i - 1], "value #{i}") }
    GC.verify_compaction_references(double_heap: true, toward: :empty)
    assert_equal ["value 99999"] * 2, [graph.findNode(keys.last), graph.depthFirstSearchLeaf.first.last]
    graph.removeNodeChildren(keys.first)
    assert_nil graph.findNode(keys.last)
  end

  Observer = Struct.new(:graph, :heard) do
    def onElementRemoved(entities, id)
      heard << [entities, id]
      graph.removeNode(id, :model)
    end
  end

  def test_with_a_model
    model = Dizuruze.new_model
    window = model.define("Window")
    pane = window.entities.add_face([[0, 0, 0], [1, 0, 0], [0, 1, 0]])
    kept, erased = Array.new(2) { model.entities.place(window) }
    graph = Kelo::NodeGraph.new
    graph.addNode(:model, nil, nil)
    add = ->(entity, definition, parent) do
      graph.addNode(entity.entityID, parent, KeloForDizuruZe::Item.new(entity, definition, entity.entityID))
    end
    [kept, erased].each do |instance|
      add.(instance, window, :model)
      add.(pane, nil, instance.entityID)
    end
    model.entities.erase(erased)
    assert_equal [kept], graph.findNodesReferencingDefinition(window.entityID).map(&:ent)

    add.(pane, nil, :model) # where it does not stand
    observer = model.entities.observer = window.entities.observer = Observer.new(graph, [])
    under_stress { graph.pruneDeadItems }
    assert_equal [[model.entities, pane.entityID], [model.entities, erased.entityID]], observer.heard
    assert_equal [kept, pane], graph.preorder.map(&:ent)
    graph.addNode(:broken, nil, "no item")
    assert_raises(NoMethodError) { graph.pruneDeadItems }
  end
end

class ImageTest < BridgeTest
  PIXELS = Array.new(8) { |i| [i * 30, 255 - i, 0, 255 - i] }.freeze

  def image(pixels = PIXELS)
    Kelo::QImage.new.tap do |made|
      made.setSize(4, 2)
      made.setPixels(pixels)
    end
  end

  def test_pixels
    empty = Kelo::QImage.new
    assert_equal [nil] * 3, [empty.width, empty.height, empty.getPixels]
    filled = image
    assert filled.setPixel(3, 1, [300, 0, 0, -1])
    assert_equal [4, 2, PIXELS[5]], [filled.width, filled.height, filled.getPixel(1, 1)]
    assert_equal PIXELS.take(7) << [44, 0, 0, 255], under_stress { filled.getPixels }
    assert_refused("number of pixels does not match image size!") { image(PIXELS.take(7)) }
    assert_refused("expected array containing pixel info( 4 element array (RGBA) )") { image(nil) }
    assert_refused("expected 4 element array (RGBA)") { filled.setPixel(0, 0, [1, 2, 3]) }
  end

  def test_files
    assert_equal [true, true, false], %w[ä.png a.jpg no/a.png].map { image.save("#{FOLDER}/#{_1}") }
    loaded = Kelo::QImage.new
    assert_equal [true, true, false], %w[a.jpg ä.png missing.png].map { loaded.load("#{FOLDER}/#{_1}") }
    assert_equal PIXELS, loaded.getPixels
  end

  def test_environment_preview
    file = "#{FOLDER}/sky.hdr"
    File.binwrite(file, "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 1 +X 1\n".b + [128, 32, 0, 130].pack("C*"))
    preview = Kelo.renderHDR(file, "spherical", 3, 2, Geom::IDENTITY)
    assert_equal 3, preview.width
    red, green, blue, alpha = preview.getPixels.uniq.flatten
    assert_equal [255, 255], [red, alpha]
    assert_in_delta 127, green, 2
    assert_in_delta 0, blue, 2
    [[file, "flat", 3, 2], ["/nowhere.hdr", "spherical", 3, 2], [file, "cubic", -1, -1], [file, "cubic", 2**16, 2**16]]
      .each { assert_nil Kelo.renderHDR(*_1, Geom::IDENTITY) }
    assert_refused("expected 16 element transformation as array") { Kelo.renderHDR(file, "cubic", 1, 1, [0] * 12) }
  end
end

class XMLTest < BridgeTest
  TEXT = '<a k="ä" e=""><b>one</b><c><b/></c></a>'.freeze

  def parse(text) = KeloXML::QDomDocument.new(text)
  def compact(node) = node.to_s.gsub(/\n */, "")

  def test_escaping
    assert_equal "a&lt;b&gt; &amp; &apos;c&quot;", KeloXML.escape("a<b> & 'c\"")
    assert_equal "<>'\" &lt; &amp;", KeloXML.unescape("&lt;&gt;&apos;&quot; &amp;lt; &amp;amp;")
  end

  def test_reading_in_ruby
    root = parse(TEXT).firstChildElement("a")
    assert_equal ["ä", "", nil], %w[k e x].map { root.attribute(_1) }
    text = under_stress { root.elementsByTagName("b") }.first.firstChild
    assert_equal ["one", false, nil], [text.nodeValue, text.setAttribute("k", "v"), text.elementsByTagName("b")]
    assert_equal "<a>\n <b/>\n</a>\n", parse("<a><b/></a>").to_str
    assert_equal 2, parse(TEXT).elementsByTagName("b").size
    assert [root.firstChildElement("x"), parse("<a><b></a>").documentElement, KeloXML::QDomNode.new].all?(&:isNull)
    assert_refused("self contains a null node") { KeloXML::QDomNode.new.replaceChild(root, root) }
    assert_refused("invalid self") { root.appendChild(parse(TEXT)) }
  end

  def test_nodes_outlive_their_documents_and_move_between_them
    root, x, y = ["<a><b/><c/></a>", "<x/>", "<y/>"].map { parse(_1).documentElement }
    b, c = %w[b c].map { root.firstChildElement(_1) }
    GC.start
    root.insertBefore(x, c)
    root.replaceChild(y, b)
    root.removeChild(c)
    y.appendChild(c)
    c.setAttribute("k", "<")
    c.appendChild(root)
    assert_equal '<a><y><c k="&lt;"/></y><x/></a>', compact(root)
    root = b = c = y = nil
    GC.start
    x.appendChild(parse("<z/>").documentElement)
    assert_equal "<x><z/></x>", compact(x)
  end

  def test_documents_in_python
    python(<<~PY)
      document = KeloXML.QDomDocument('#{TEXT}')
      root = document.documentElement()
      b, c = root.childNodes()
      text = b.firstChild()
      assert [root.getAttribute(name) for name in "kex"] == ["ä", "", None]
      assert (root.firstChildElement().nodeName(), root.firstChildElement("c").nodeName()) == ("b", "c")
      assert (text.isText(), text.nodeValue(), text.hasChildNodes()) == (True, "one", False)
      assert text.getAttributeNS("", "k") is text.elementsByTagName("b") is text.setAttributeNS("", "k", "v") is None
      assert [len(node.elementsByTagName("b")) for node in (document, c)] == [2, 1]
      assert [b.cloneNode(*deep).hasChildNodes() for deep in [(), (0,), (False,)]] == [True, True, False]
      raises(TypeError, root.appendChild, document)
      raises(TypeError, root.getAttribute)
      document.setContent("<broken>")
      assert document.firstChildElement().isNull() and KeloXML.QDomNode().toString() == ""

      made = document.createElementNS("urn:n", "n:d")
      document.appendChild(made)
      made.appendChild(c)
      made.insertBefore(b, c)
      made.removeChild(c)
      b.replaceChild(document.createTextNode("<two>"), text)
      b.setAttributeNS("", "k", "v")
      assert document.toString() == '<n:d xmlns:n="urn:n">\\n <b k="v">&lt;two></b>\\n</n:d>\\n', document.toString()
      made.setAttributeNS("urn:m", "k", "w")
      assert (made.getAttributeNS("urn:m", "k"), made.getAttributeNS("urn:x", "k")) == ("w", "")
    PY
  end

  def test_the_reader_in_python
    File.write("#{FOLDER}/a.xml", TEXT)
    python(<<~PY)
      Token = KeloXML.TokenType
      fed = KeloXML.QXmlStreamReader("/nowhere.xml")
      fed.addData('#{TEXT}')
      for reader in fed, KeloXML.QXmlStreamReader("#{FOLDER}/a.xml"):
          def step(): return reader.readNext() or reader.tokenType()
          assert (step(), step()) == (Token.StartDocument, Token.StartElement) == (2, 4)
          assert (reader.qualifiedName(), reader.getAttributes()) == ("a", {"k": "ä", "e": ""})
          step()
          assert reader.readElementText() == "one" and not reader.atEnd()
          assert [step() for _ in range(6)][-1] == Token.EndDocument and reader.atEnd()
      reader = KeloXML.QXmlStreamReader()
      reader.addData("<a>text</b>")
      assert [step(), step(), step(), reader.text(), step()][2:] == [Token.Characters, "text", Token.Invalid]
    PY
  end
end
