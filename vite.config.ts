import vue from '@vitejs/plugin-vue'
import { ElementPlusResolver } from 'unplugin-vue-components/resolvers'
import components from 'unplugin-vue-components/vite'
import { defineConfig } from 'vite'
import type { Plugin } from 'vite'
import manifest from './package.json' with { type: 'json' }
import { releaseSettings } from './scripts/releaseSettings.ts'

/**
 * Element Plus' styles arrive with the screens that use them, so often after our own. In a layer of
 * their own they lose to every rule of ours, whatever the order.
 */
const elementPlusLayer: Plugin = {
  name: 'quelvar:element-plus-layer',
  enforce: 'pre',
  transform: {
    filter: { id: /element-plus\/theme-chalk\/.*\.css$/ },
    handler: (code) => ({ code: `@layer element-plus{${code.replace(/^@charset [^;]+;/, '')}}`, map: null }),
  },
}

/** The splash needs no style sheet, and what stands behind it in the document does not hold it up. */
const stylesBehindSplash: Plugin = {
  name: 'quelvar:styles-behind-splash',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => {
      const links = html.match(/ *<link rel="stylesheet"[^>]*>\n/g) ?? []
      return links
        .reduce((rest, link) => rest.replace(link, ''), html)
        .replace('<div id="app">', `${links.join('')}<div id="app">`)
    },
  },
}

const resolveTooltip = (name: string) => (name === 'ElTooltip' ? '#page/look/tooltip.ts' : undefined)

/** Also for the page's tests, which draw the same components, but without their styles. */
export const pagePlugins = ({ importStyle }: { importStyle: 'css' | false }) => [
  elementPlusLayer,
  vue({ template: { compilerOptions: { comments: false } } }),
  components({ dirs: [], dts: false, resolvers: [resolveTooltip, ElementPlusResolver({ importStyle })] }),
]

export default defineConfig({
  root: 'src/page',
  // The shell serves the page under an origin of its own choosing, so nothing may depend on where it lies.
  base: './',
  publicDir: false,
  plugins: [releaseSettings, ...pagePlugins({ importStyle: 'css' }), stylesBehindSplash],
  define: { 'import.meta.env.VITE_APP_VERSION': JSON.stringify(process.env.VITE_APP_VERSION ?? manifest.version) },
  build: {
    outDir: '../../out/page',
    emptyOutDir: true,
    target: 'chrome120',
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    assetsInlineLimit: 2048,
    // What the first screen needs comes in one piece: thirty small ones hold up the splash and each other.
    rolldownOptions: { output: { codeSplitting: { groups: [{ name: 'start', tags: ['$initial'] }] } } },
  },
})
