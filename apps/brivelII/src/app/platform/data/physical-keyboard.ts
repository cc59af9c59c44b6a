/**
 * Whether the device has a keyboard, which is assumed if it has a mouse. On a phone, focusing a field opens the
 * on-screen keyboard over half of the screen.
 */
export const hasPhysicalKeyboard = () => matchMedia('(hover: hover) and (pointer: fine)').matches;

/** Whether no element has the focus, for example because the focused one was removed or disabled. */
export const isNothingFocused = () => !document.activeElement || document.activeElement === document.body;

/** Focuses a field of Ionic. Its own `setFocus()` does nothing while the field is still being rendered. */
export async function focusField(field?: { getInputElement(): Promise<HTMLElement> }): Promise<void> {
  (await field?.getInputElement())?.focus();
}

/** When a list of options opens, focuses the selected one, so that the arrow keys start from there. */
export function focusSelectedOption({ target }: Event): void {
  if (!(target instanceof HTMLElement) || !target.matches('.select-popover')) return;
  const [first, chosen] = ['', '[aria-checked=true]'].map((state) =>
    target.querySelector<HTMLElement>(`ion-radio${state}, ion-checkbox${state}`),
  );
  (chosen ?? first)?.focus();
}
