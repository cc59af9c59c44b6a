/** Opens the calendar or the clock of a field, unless the browser only does this after a tap on the field itself. */
export function openDatePicker(field: HTMLInputElement | undefined): void {
  try {
    field?.showPicker?.();
  } catch {
    // The person can still type, or tap the field.
  }
}
