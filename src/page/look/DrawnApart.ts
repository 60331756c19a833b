import { defineComponent } from 'vue'

/** What stands in it is drawn by itself: else each key in a field would draw everything around it anew. */
export default defineComponent((_, { slots }) => () => slots.default?.())
