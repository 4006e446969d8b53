export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    aiProvider: string;
    /** The AI service that said it has none to offer, and when; it is asked again after a day. */
    aiLacking: { url: string; at: string };
    aiModel: string;
    /** Takes the place of the provider's light model. */
    aiModelLight: string;
    /** The key of the chosen provider. */
    aiApiKey: string;
    /** One key for each vendor, so that a failed call can move on to another. */
    aiAnthropicKey: string;
    aiOpenaiKey: string;
    aiGeminiKey: string;
    /** The workspace that an identity-linked Anthropic key acts in. */
    aiWorkspaceId: string;
    /** The key and the model of the user's own AI server. */
    aiCustomKey: string;
    aiCustomModel: string;

    /** `cloud`, `local` or `auto`. */
    aiMode: string;
    /** The older form of the mode `local`. */
    aiLocalOnly: boolean;
    /** The task classes that run on this computer in `auto`. */
    aiLocalTasks: string[];
    aiModelLocal: string;
    aiModelLightLocal: string;
    /** The local model as it was typed into the settings; `aiModelLocal` comes first. */
    ollamaModel: string;
    /** The local model's context window, in tokens. */
    ollamaNumCtx: number;

    aiFallbackOn: boolean;
    aiFallback: string[];
    /** The characters sent at most to a cloud model whose window is not known. */
    aiInputCharBudget: number;
    /** How long a provider may take over one request. */
    aiTimeoutSeconds: number;
  }
}
