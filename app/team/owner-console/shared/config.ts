export interface MessageTemplate {
  label: string;
  subject: string;
  body: string;
}
/** By category, in the order in which they are offered. */
export interface MessageTemplates {
  [category: string]: MessageTemplate[];
}

export interface SystemMessage {
  title: string;
  body: string;
  /** An http or https address, or empty. */
  link: string;
  level: 'info' | 'success' | 'warning';
  active: boolean;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Whether this install was set up as the owner's. It is set where the server is started, never in the app. */
    ownerCapable: boolean;
    /** The secret that the owner chose, salted and hashed. */
    ownerSecretHash: string;
    /** What was typed to open the console; this install keeps it so that the owner types it once. */
    ownerSecret: string;
    /** What the owner tells every install. */
    systemMessage: SystemMessage;
    /** The owner's own texts, in place of the built-in ones of their categories. */
    messageTemplates: MessageTemplates;
  }
}
