import { createPinia } from 'pinia'
import { createApp } from 'vue'
import '../look/ground.css'
import '../look/tokens.css'
import '../look/pieces.css'
import { mountIconSprite } from '../look/icons.ts'
import { countDoublePressesOnce } from '../look/doublePress.ts'
import {
  keepEscapeForTyping,
  keepFocusInDialogs,
  keepMinusSigns,
  keepSelectAllInTexts,
  keepSelectionInItsPart,
  passArrowsToMenus,
  passEscapeOn,
  showFocusInDialogs,
} from '../look/listen.ts'
import { hearLostLetters } from '../look/lostLetters.ts'
import { tellOfStrayFiles } from '../look/strayFiles.ts'
import { keepScannersOffButtons } from '../look/scanner.ts'
import { onTechnicalText } from '../look/toast.ts'
import Iconfont from '../look/Iconfont.vue'
import App from './App.vue'
import { dismissSplashAfterNavigation, syncBootSplashMarkup } from '../look/bootSplash.ts'
import {
  installRendererDiagnostics,
  reportRendererDiagnostic,
  startWindowsRendererLagProbe,
} from '../launcher/diagnostics.ts'
import { launcher } from '../launcher/launcher.ts'
import { recallPageMemory } from '../launcher/pageMemory.ts'
import { applyPlatformClass, detectRendererPlatform } from '../launcher/platform.ts'
import { router } from './router.ts'
import { useThemeStore } from '../look/theme.ts'
import { dragAsCopied, settleSelection } from '../text/copying.ts'
import { keepPastedWords } from '../text/pasted.ts'
import { restoreSession } from '../session/userPersistence.ts'

const stores = createPinia()
const restored = Promise.all([restoreSession(stores), recallPageMemory()])

applyPlatformClass(detectRendererPlatform())
mountIconSprite()
syncBootSplashMarkup()
keepEscapeForTyping()
keepFocusInDialogs()
keepMinusSigns(document)
keepScannersOffButtons()
keepSelectAllInTexts()
keepSelectionInItsPart()
passArrowsToMenus()
passEscapeOn()
countDoublePressesOnce()
settleSelection(document)
keepPastedWords()
showFocusInDialogs()
dragAsCopied()
tellOfStrayFiles()
hearLostLetters()
void launcher()
  .getPlatform?.()
  .then(applyPlatformClass)
  .catch(() => undefined)
useThemeStore(stores).initialize()

const app = createApp(App)
installRendererDiagnostics(app)
onTechnicalText((message) => {
  reportRendererDiagnostic('technical-failure', { message })
})
app.use(stores)
app.component('Iconfont', Iconfont)

// The router's first guard must already see who is signed in, else every restart ends at the login screen.
await restored
app.use(router)
app.mount('#app')

startWindowsRendererLagProbe()
dismissSplashAfterNavigation(router)
