require "fileutils"
require "tmpdir"

STAGE = ENV.fetch("KELO_STAGE")

# A data folder in which the tests' scripts come before the plug-in's; gives the Python home.
def make_python_home(data)
  below = "Orlith/Common/x86/vc8/Python26"
  FileUtils.mkdir_p("#{data}/#{below}")
  FileUtils.cp_r("#{__dir__}/scripts/.", "#{data}/#{below}")
  FileUtils.ln_s(%w[lib Lib DLLs].map { |name| "#{STAGE}/data/#{below}/#{name}" }, "#{data}/#{below}")
  "#{data}/#{below}"
end
