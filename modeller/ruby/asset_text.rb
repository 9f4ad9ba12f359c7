# Asset text for a material of which only the modeller's colour, texture and opacity are known.

module AssetText
  module_function

  def plain_material(material)
    url = "/#{material.name}"
    layer = "#{url}/Diffuse"
    texture = "#{layer}/TexBitmap" if material.texture
    textures = texture ? bitmap(texture, material.texture.filename) : ""
    if texture && material.alpha < 1
      textures += faded("#{layer}/TexAColorOp", texture, material.alpha)
      texture = "#{layer}/TexAColorOp"
    end
    diffuse = asset(layer, "BRDF", "BRDFDiffuse",
                    color("color", material.color.map { |part| part / 255.0 }),
                    color("transparency", [1 - material.alpha] * 3),
                    *(parameter("color_tex", "plugin", escape(texture)) if texture),
                    *(parameter("use_color_tex_alpha_as_transparency", "bool", 1) if texture))
    layers = parameter("brdfs", "list", "<list><entry>#{escape(layer)}</entry></list>", list_of: "plugin")
    "<Assets>\n#{textures}#{diffuse}#{asset(url, "material", "MtlOrlith", layers)}</Assets>\n"
  end

  def bitmap(url, file)
    asset("#{url}/BitmapBuffer", "bitmap", "BitmapBuffer",
          parameter("file", "string", escape(file), handler: "FileBrowserHandler")) +
      asset("#{url}/UVWGenChannel", "uvw", "UVWGenChannel", parameter("uvw_channel", "integer", 1)) +
      asset(url, "texture", "TexBitmap",
            parameter("bitmap", "plugin", escape("#{url}/BitmapBuffer")),
            parameter("uvwgen", "plugin", escape("#{url}/UVWGenChannel")))
  end

  # The texture, whose own alpha is multiplied by this one.
  def faded(url, texture, alpha)
    product = 2
    asset(url, "texture", "TexAColorOp",
          parameter("color_a", "plugin", escape(texture)),
          parameter("color_b", "acolor", "<r>1</r><g>1</g><b>1</b><a>#{alpha}</a>"),
          parameter("mode", "integer", product))
  end

  def asset(url, category, type, *parameters)
    <<~XML
      <Asset renderer="kelo" type="#{category}" url="#{escape(url)}">
      <plugin><keloplugin name="#{type}" type="#{category}"><parameters>
      #{parameters.join("\n")}
      </parameters></keloplugin></plugin>
      </Asset>
    XML
  end

  def parameter(name, type, value, handler: "default", list_of: "none")
    %(<parameter type="#{type}" name="#{name}" handler="#{handler}" listType="#{list_of}">) +
      "<value>#{value}</value></parameter>"
  end

  def color(name, (r, g, b)) = parameter(name, "color", "<r>#{r}</r><g>#{g}</g><b>#{b}</b>")

  # XML has no way to write control characters.
  def escape(text) = text.scrub.delete("\0-\x1f").gsub(/[&<>"]/) { |character| "&##{character.ord};" }
end
