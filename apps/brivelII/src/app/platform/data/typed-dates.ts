/** While somebody types the year 2026, the browser already reports the years 2, 20 and 202. */
const hasUnfinishedYear = (date: string) => date.startsWith('0');

function findDateField({ target }: Event): HTMLInputElement | undefined {
  const isDateField = target instanceof HTMLInputElement && target.type === 'date';
  return isDateField ? target : undefined;
}

/**
 * Completes a year of two digits: 26 becomes 2026, or 1926 if 2026 is later than the field allows. Returns undefined if
 * the year has one or three digits.
 */
function completeYear(date: string, maxDate: string): string | undefined {
  const hasTwoDigits = date.startsWith('00');
  if (!hasTwoDigits) return undefined;

  const latestDate = maxDate || `${new Date().getFullYear() + 20}-12-31`;
  const dateWithoutCentury = date.slice(2);
  const candidates = [`20${dateWithoutCentury}`, `19${dateWithoutCentury}`];
  return candidates.find((candidate) => candidate <= latestDate);
}

/** Hides changes of a date field from the app until the year is complete. */
export function hideUnfinishedDates(): void {
  let lastCompleteDate = '';
  const hideUnfinishedDate = (event: Event) => {
    const field = findDateField(event);
    if (!field) return;

    if (hasUnfinishedYear(field.value)) {
      event.stopImmediatePropagation();
    } else {
      lastCompleteDate = field.value;
    }
  };
  const completeDate = (event: Event) => {
    const field = findDateField(event);
    if (!field || !hasUnfinishedYear(field.value)) return;

    field.value = completeYear(field.value, field.max) ?? lastCompleteDate;
    // The events with the unfinished date were hidden from the app, so report the complete date now.
    field.dispatchEvent(new Event('input', { bubbles: true }));
    field.dispatchEvent(new Event('change', { bubbles: true }));
  };
  for (const eventName of ['focus', 'input', 'change']) {
    document.addEventListener(eventName, hideUnfinishedDate, true);
  }
  document.addEventListener('blur', completeDate, true);
  const completeDateOnEnter = (event: KeyboardEvent) => {
    if (event.key === 'Enter') {
      completeDate(event);
    }
  };
  document.addEventListener('keydown', completeDateOnEnter, true);
}
