require "asset_text"

# Small stored files. The converters answer a file that is no archive with its own text.
module Assets
  extend AssetText
  public_class_method(*AssetText.private_instance_methods(false))

  def self.plugin(type, category, url = "/#{type}", **values)
    parameters = values.map do |name, value|
      next color(name, value) if value.is_a?(Array)

      kind = { Integer => "integer", Float => "float", String => "plugin" }.fetch(value.class)
      parameter(name, kind, value)
    end
    asset(url, category, type, *parameters)
  end

  # Under an even white sky a surface shows its own colour. The background is black.
  def self.options(width: 32, height: 16, subdivs: 1, sky: true)
    plugin("SettingsOutput", "settings", img_width: width, img_height: height) +
      plugin("SettingsImageSampler", "settings", type: 0, fixed_subdivs: subdivs) +
      plugin("SettingsImageFilter", "settings", on: 0) +
      plugin("SettingsGI", "settings", on: sky ? 1 : 0) +
      plugin("SettingsEnvironment", "settings", gi_color: [1, 1, 1], bg_color: [0, 0, 0])
  end

  def self.diffuse(**values)
    plugin("BRDFDiffuse", "BRDF", **values) + plugin("MtlSingleBRDF", "material", brdf: "/BRDFDiffuse")
  end
end
