// Keeps a window on screen while the client is replaced. The client and this program talk through files in the session
// folder: see src/host/desktop/macUpdatePresenter.ts for their names.
import AppKit

let longestInstallation: TimeInterval = 10 * 60
let lookEvery: TimeInterval = 0.25

func argument(_ name: String) -> String {
  let arguments = CommandLine.arguments
  guard let at = arguments.firstIndex(of: name), at + 1 < arguments.count else { return "" }
  return arguments[at + 1]
}

final class Presenter: NSObject, NSApplicationDelegate {
  private let session = URL(fileURLWithPath: argument("--session-dir"), isDirectory: true)
  private let startedAt = Date()
  private let title = NSTextField(labelWithString: "正在更新 quelvar")
  private let detail = NSTextField(wrappingLabelWithString: "")
  private let progress = NSProgressIndicator()
  private let button = NSButton(title: "重新打开 quelvar", target: nil, action: nil)
  private var window: NSWindow!
  private var timer: Timer?

  func applicationDidFinishLaunching(_ notification: Notification) {
    let version = argument("--target-version")
    title.font = .systemFont(ofSize: 16, weight: .semibold)
    detail.stringValue = version.isEmpty ? "正在安装新版本，完成后会自动打开。" : "正在安装 \(version)，完成后会自动打开。"
    detail.textColor = .secondaryLabelColor
    detail.preferredMaxLayoutWidth = 300
    progress.isIndeterminate = true
    progress.startAnimation(nil)
    button.target = self
    button.action = #selector(openClient)
    button.isHidden = true

    let column = NSStackView(views: [title, detail, progress, button])
    column.orientation = .vertical
    column.alignment = .leading
    column.spacing = 12
    column.edgeInsets = NSEdgeInsets(top: 28, left: 28, bottom: 28, right: 28)
    progress.widthAnchor.constraint(equalToConstant: 300).isActive = true

    window = NSWindow(contentRect: NSRect(x: 0, y: 0, width: 356, height: 150), styleMask: [.titled, .fullSizeContentView], backing: .buffered, defer: false)
    window.titleVisibility = .hidden
    window.titlebarAppearsTransparent = true
    window.isMovableByWindowBackground = true
    window.contentView = column
    window.center()
    window.makeKeyAndOrderFront(nil)
    NSApp.activate(ignoringOtherApps: true)

    // The client waits for this file, and leaves only once the window is there.
    DispatchQueue.main.async { [self] in
      FileManager.default.createFile(atPath: session.appendingPathComponent("presenter-ready").path, contents: Data())
    }
    timer = Timer.scheduledTimer(withTimeInterval: lookEvery, repeats: true) { [weak self] _ in self?.look() }
  }

  private func exists(_ name: String) -> Bool {
    FileManager.default.fileExists(atPath: session.appendingPathComponent(name).path)
  }

  private func look() {
    if exists("cancel") || exists("app-ready.json") {
      NSApp.terminate(nil)
    } else if exists("install-failed.json") {
      let content = try? Data(contentsOf: session.appendingPathComponent("install-failed.json"))
      let record = content.flatMap { try? JSONSerialization.jsonObject(with: $0) } as? [String: Any]
      showFailure(record?["message"] as? String ?? "安装未能完成，请重新打开 quelvar 后重试。")
    } else if Date().timeIntervalSince(startedAt) > longestInstallation {
      showFailure("安装用时过长，请重新打开 quelvar 查看是否已更新。")
    }
  }

  private func showFailure(_ message: String) {
    timer?.invalidate()
    progress.stopAnimation(nil)
    progress.isHidden = true
    title.stringValue = "更新未完成"
    detail.stringValue = message
    button.isHidden = false
    window.styleMask.insert(.closable)
  }

  @objc private func openClient() {
    let client = argument("--app-path")
    if !client.isEmpty { NSWorkspace.shared.open(URL(fileURLWithPath: client)) }
    NSApp.terminate(nil)
  }

  func applicationShouldTerminateAfterLastWindowClosed(_ sender: NSApplication) -> Bool { true }
}

let presenter = Presenter()
NSApplication.shared.delegate = presenter
NSApplication.shared.setActivationPolicy(.regular)
NSApplication.shared.run()
