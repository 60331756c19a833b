export function createEmbeddedViews() {
  return { owns: (_target: { targetId: string }) => false }
}
