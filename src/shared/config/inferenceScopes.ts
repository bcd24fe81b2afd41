/** Where a speech or language-model job runs. The first holds where nothing readable is stored. */
export const INFERENCE_MODES = ['local', 'providers', 'self-hosted'] as const;
export type InferenceMode = (typeof INFERENCE_MODES)[number];

const settingsOf = <const Prefix extends string>(prefix: Prefix) =>
  ({
    mode: `${prefix}Mode`,
    provider: `${prefix}Provider`,
    model: `${prefix}Model`,
    cloudMode: `${prefix}CloudMode`,
    cloudBaseUrl: `${prefix}CloudBaseUrl`,
    remoteUrl: `${prefix}RemoteUrl`,
    customApiKey: `${prefix}CustomApiKey`,
    disableThinking: `${prefix}DisableThinking`,
  }) as const;

const { remoteUrl: _, ...visionSettings } = settingsOf('dictationAgentVision');

/** Each purpose that a language model serves, with the settings that hold its configuration. */
export const INFERENCE_SCOPES = {
  /** Clean-up of dictated text. */
  dictationCleanup: { storeKeys: settingsOf('cleanup') },
  /** Spoken commands to the assistant and spoken edits of selected text. */
  dictationAgent: { storeKeys: settingsOf('dictationAgent') },
  /** Spoken commands that carry a picture of the screen. Inert until the user picks a model, so nothing may choose one. */
  dictationAgentVision: { storeKeys: visionSettings, fallbackScope: 'dictationAgent', optional: true },
  /** Note actions, meeting summaries, insights and titles. */
  noteFormatting: {
    storeKeys: settingsOf('noteFormatting'),
    fallbackScope: 'dictationCleanup',
    /** The setting that ends the borrowing. */
    follows: 'noteFormattingFollowsCleanup',
  },
  /** Typed conversations. */
  chatIntelligence: { storeKeys: settingsOf('chatAgent') },
  /** Translation of dictated text. */
  dictationTranslation: { storeKeys: settingsOf('translation') },
} as const;

export type InferenceScope = keyof typeof INFERENCE_SCOPES;
export type InferenceScopeRow = (typeof INFERENCE_SCOPES)[InferenceScope];
export type InferenceRole = keyof ReturnType<typeof settingsOf>;
