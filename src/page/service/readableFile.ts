/** A dropped folder looks like a file until somebody reads it, and the upload only tells of a lost connection. */
export const isReadable = (file: File): Promise<boolean> =>
  file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    )
