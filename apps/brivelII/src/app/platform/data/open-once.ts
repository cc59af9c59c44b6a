const openingDialogs = new Set<string>();

/**
 * Opens a dialog, unless the same one is just being opened. A second tap can reach the button before the dialog covers
 * it. For this tap, the function returns undefined, as if the person had cancelled.
 */
export async function openOnce<Overlay extends { present(): Promise<void> }>(
  words: unknown[],
  create: () => Promise<Overlay>,
): Promise<Overlay | undefined> {
  const question = JSON.stringify(words);
  if (openingDialogs.has(question)) return undefined;
  openingDialogs.add(question);
  try {
    const overlay = await create();
    await overlay.present();
    return overlay;
  } finally {
    openingDialogs.delete(question);
  }
}
