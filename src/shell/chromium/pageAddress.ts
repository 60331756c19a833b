/** Under this name only the client's own browser finds the page; names under localhost count as secure. */
export const PAGE_HOST = 'quelvar.localhost'
export const PAGE_ORIGIN = `http://${PAGE_HOST}`
