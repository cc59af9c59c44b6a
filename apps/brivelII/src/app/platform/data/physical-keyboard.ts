/** With a mouse there are keys, too. On a phone a field that takes the focus covers half the screen with a keyboard. */
export const hasPhysicalKeyboard = () => matchMedia('(hover: hover) and (pointer: fine)').matches;

/** What had the focus is gone or was switched off, and nothing else took it. */
export const hasNoFocus = () => !document.activeElement || document.activeElement === document.body;

/** Ionic's own way does nothing while a field is still being drawn. */
export async function focusField(field?: { getInputElement(): Promise<HTMLElement> }): Promise<void> {
  (await field?.getInputElement())?.focus();
}

/** A list of choices has just opened: the arrow keys go on from the one that holds. */
export function focusChosen({ target }: Event): void {
  if (!(target instanceof HTMLElement) || !target.matches('.select-popover')) return;
  const [first, chosen] = ['', '[aria-checked=true]'].map((state) =>
    target.querySelector<HTMLElement>(`ion-radio${state}, ion-checkbox${state}`),
  );
  (chosen ?? first)?.focus();
}
