type Formats = { execCommand: (command: string, showsUi: boolean, value?: string) => boolean };

/** Formats the selected text. `execCommand` is deprecated, but browsers offer no alternative. */
export function formatSelection(command: string, value?: string): void {
  (document as unknown as Formats).execCommand(command, false, value);
}
