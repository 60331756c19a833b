export { default } from './channel.js'
