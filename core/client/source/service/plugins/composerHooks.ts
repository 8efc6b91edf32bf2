/** What the conversation view does for plugins. */
declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /**
     * Adds a text to the message that is being written, in the open dialog, which `dialogId` can name. Whoever writes
     * elsewhere keeps the focus, unless `byUser`. Answers why it could not.
     */
    pluginComposerInsert(text: string, options: { dialogId?: unknown; byUser?: boolean }): string | undefined;
    /** Whether a message can be written just now. */
    pluginComposerState(): boolean;
  }
}

export {};
