/** The session's secrets, kept in protected storage on the user's machine. */
export type SecureSession = { token: string; llmApiKey: string }

/** What the shell of the page asks of the host until the bridge's own table takes over. */
type Launcher = {
  getPlatform(): Promise<string>
  resize(width: number, height: number, resizable?: boolean): void
  reportRendererDiagnostic(diagnostic: Record<string, unknown>): Promise<unknown>
  onSudoRequest(listener: (request: { id: string; message: string; error: string | null }) => void): () => void
  sudoResponse(response: { id: string; password: string | null; cancel: boolean }): void
  syncClientConfigModels(request: Record<string, unknown>): Promise<unknown>
  secureSessionLoad(): Promise<{ success: boolean; session?: SecureSession | null; error?: string }>
  secureSessionSave(session: SecureSession): Promise<{ success: boolean; error?: string }>
  /** Build values of the running host; they win over those that the page was built with. */
  buildValues: { apiBaseUrl?: string; llmApiBaseUrl?: string; version?: string; build?: string | number; officialAccountQrUrl?: string }
}

/** The host's methods. One that the running bridge lacks is undefined, so every call asks first: `launcher().resize?.(…)`. */
export const launcher = (): Partial<Launcher> => (globalThis as { launcher?: Partial<Launcher> }).launcher ?? {}
