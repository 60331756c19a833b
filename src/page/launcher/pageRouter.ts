import type { Router } from 'vue-router'

let current: Router | undefined

/** The entry hands the page's router in, so that nothing below it has to know which screens there are. */
export function providePageRouter(router: Router): Router {
  current = router
  return router
}

export function pageRouter(): Router {
  if (!current) throw new Error('The page has no router yet')
  return current
}

/** The route on screen, for reports that must not fail: empty before there is a router. */
export const currentPlace = () => ({
  name: String(current?.currentRoute.value.name ?? ''),
  path: current?.currentRoute.value.fullPath ?? '',
})
