// Reads the text in a picture: `zv-ocr PICTURE.png` prints one JSON array with a line of text in each object.
import AppKit
import Vision

func finish(_ json: String, _ code: Int32) -> Never {
  print(json)
  exit(code)
}

guard CommandLine.arguments.count > 1,
  let image = NSImage(contentsOfFile: CommandLine.arguments[1]),
  let picture = image.cgImage(forProposedRect: nil, context: nil, hints: nil)
else { finish("[]", 1) }

let request = VNRecognizeTextRequest()
request.recognitionLevel = .accurate
// It would turn unusual names into words.
request.usesLanguageCorrection = false
do {
  try VNImageRequestHandler(cgImage: picture, options: [:]).perform([request])
} catch {
  finish("[]", 2)
}

// Boxes are fractions of the picture, from its bottom left.
let lines: [[String: Any]] = (request.results ?? []).compactMap { found in
  guard let best = found.topCandidates(1).first else { return nil }
  let box = found.boundingBox
  return ["t": best.string, "c": Double(best.confidence), "x": box.minX, "y": box.minY, "w": box.width, "h": box.height]
}
guard JSONSerialization.isValidJSONObject(lines), let data = try? JSONSerialization.data(withJSONObject: lines),
  let json = String(data: data, encoding: .utf8)
else { finish("[]", 0) }
finish(json, 0)
