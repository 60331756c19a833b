import type Iconfont from './look/Iconfont.vue'

/** Components that every template may use without importing them. Element Plus declares its own. */
declare module 'vue' {
  interface GlobalComponents {
    Iconfont: typeof Iconfont
  }
}
