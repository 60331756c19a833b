import { ElTooltip } from 'element-plus/es'
import 'element-plus/theme-chalk/base.css'
import 'element-plus/theme-chalk/el-popper.css'
import 'element-plus/theme-chalk/el-tooltip.css'
import { h, type FunctionalComponent } from 'vue'

/**
 * `<el-tooltip>` in every template (vite.config.ts). Element Plus' own opens its hint with Enter and Space, and the button
 * that it explains never hears them: whoever works by keys could press none of them.
 */
const tooltip: FunctionalComponent = (props, { slots }) => h(ElTooltip, { ...props, triggerKeys: [] }, slots)
tooltip.inheritAttrs = false
export default tooltip
