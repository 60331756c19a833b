/** Groups of instant messaging: their tabs, dialogs and every button that leads to one. */
export const IM_GROUPS_ENABLED: boolean = false
