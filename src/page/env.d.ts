interface ImportMetaEnv {
  readonly VITE_API_BASE_URL?: string
  readonly VITE_LLM_API_BASE_URL?: string
  readonly VITE_APP_VERSION?: string
  readonly VITE_APP_BUILD?: string
  readonly VITE_OFFICIAL_ACCOUNT_QR_URL?: string
  readonly VITE_IM_WS_ENDPOINT?: string
  readonly VITE_IM_WS_PASSWORD?: string
  readonly VITE_SKILLHUB_URL?: string
  readonly VITE_BUILT_IN_SKILL_PACKAGE_URL?: string
}
