/** Events by which plugins use the message input. The conversation view handles them. */
declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /**
     * Inserts a text into the message input of the open dialog; `dialogId` can state which one that must be. With
     * `byUser` the input takes the focus, even from another field. Returns the reason if it fails.
     */
    pluginComposerInsert(text: string, options: { dialogId?: unknown; byUser?: boolean }): string | undefined;
    /** Whether the user can write a message at the moment. */
    pluginComposerState(): boolean;
  }
}

export {};
