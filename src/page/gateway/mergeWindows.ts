/** How far apart in time two copies of one message may lie. */
export const USER_MESSAGE_DEFAULT_MERGE_WINDOW_MS = 15_000
export const PENDING_LOCAL_USER_ACK_WINDOW_MS = 120_000
export const PENDING_LOCAL_USER_CROSS_SESSION_ACK_WINDOW_MS = 15_000
/** The gateway's clock may be behind the page's. */
export const PENDING_LOCAL_USER_ACK_CLOCK_SKEW_MS = 2_000
export const OPTIMISTIC_FINAL_CLOCK_SKEW_MS = 2_000
export const OPTIMISTIC_FINAL_MAX_DELTA_MS = 120_000
