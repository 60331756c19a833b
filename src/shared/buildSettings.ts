/**
 * Values that a release of the client is built with. The maker's addresses stand under a reserved name
 * until a release sets its own; a run can name others (see the README).
 */
export const MAKER_ORIGIN = 'https://api.quelvar.example'
export const DEFAULT_DIRIDUZU_PROVIDER_BASE_URL = `${MAKER_ORIGIN}/api/llm/openai/v1`
/** Where the model provider was before. Never asked: stored configurations that still name it are moved to the present one. */
export const LEGACY_DIRIDUZU_PROVIDER_BASE_URLS = ['https://quelvar.tovenik.net/api/llm/openai/v1']
export const NODE_DOWNLOAD_PAGE = 'https://nodejs.org/zh-cn/download'
/** Pictures and packages that anybody may fetch. */
export const STATIC_FILES_ORIGIN = 'https://static.quelvar.example'
/** The common logo of skills that bring none of their own. */
export const DEFAULT_SKILL_MARKET_LOGO_URL = `${STATIC_FILES_ORIGIN}/images/skill-logo.png`
/** The picture of the general assistant that every client starts with. */
export const DEFAULT_MAIN_AGENT_LOGO_URL = `${STATIC_FILES_ORIGIN}/images/full_agent_logo.png`
/** The public skill registry, and the mirror from which the package manager takes its tool. */
export const DUZUHUB_SITE = 'https://duzuhub.quelvar.example'
export const NPM_REGISTRY = 'https://packages.quelvar.example'
