const opening = new Set<string>();

/**
 * Shows a question. Until it covers the page, a second tap reaches what asks it: then it answers with nothing, as if
 * the person had turned back.
 */
export async function openOnce<Overlay extends { present(): Promise<void> }>(
  words: unknown[],
  create: () => Promise<Overlay>,
): Promise<Overlay | undefined> {
  const question = JSON.stringify(words);
  if (opening.has(question)) return undefined;
  opening.add(question);
  try {
    const overlay = await create();
    await overlay.present();
    return overlay;
  } finally {
    opening.delete(question);
  }
}
