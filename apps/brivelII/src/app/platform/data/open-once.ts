const openingDialogs = new Set<string>();

/**
 * Opens a dialog, unless the same one is already opening because the person has tapped twice. For the second tap, this
 * returns undefined, as if the person had cancelled. Dialogs with the same `texts` are the same.
 */
export async function openOnce<Overlay extends { present(): Promise<void> }>(
  texts: unknown[],
  create: () => Promise<Overlay>,
): Promise<Overlay | undefined> {
  const dialogKey = JSON.stringify(texts);
  if (openingDialogs.has(dialogKey)) return undefined;

  openingDialogs.add(dialogKey);
  try {
    const overlay = await create();
    await overlay.present();
    return overlay;
  } finally {
    openingDialogs.delete(dialogKey);
  }
}
