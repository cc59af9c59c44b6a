/**
 * Whether the device has a real keyboard. Browsers don't tell this, so every device with a mouse counts. Check it before
 * you focus a field: on a phone, the on-screen keyboard would cover half of the screen.
 */
export const hasPhysicalKeyboard = () => matchMedia('(hover: hover) and (pointer: fine)').matches;

/** Whether no element has the focus, for example because the focused one was removed or disabled. */
export const isNothingFocused = () => !document.activeElement || document.activeElement === document.body;

/** Focuses a field of Ionic. Its own `setFocus()` does nothing while the field is still being rendered. */
export async function focusField(field?: { getInputElement(): Promise<HTMLElement> }): Promise<void> {
  const inputElement = await field?.getInputElement();
  inputElement?.focus();
}

/** When a list of options opens, focuses the selected one, so that the arrow keys start from there. */
export function focusSelectedOption({ target: popover }: Event): void {
  if (!(popover instanceof HTMLElement) || !popover.matches('.select-popover')) return;

  const firstOption = popover.querySelector<HTMLElement>('ion-radio, ion-checkbox');
  const selectedOption = popover.querySelector<HTMLElement>(
    'ion-radio[aria-checked=true], ion-checkbox[aria-checked=true]',
  );
  (selectedOption ?? firstOption)?.focus();
}
