type Formats = { execCommand: (command: string, showsUi: boolean, value?: string) => boolean };

/** Browsers have no other way to format what is selected. */
export function formatSelection(command: string, value?: string): void {
  (document as unknown as Formats).execCommand(command, false, value);
}
