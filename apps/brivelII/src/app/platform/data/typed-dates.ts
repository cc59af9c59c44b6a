/** While somebody types the year 2026, the browser already reports the years 2, 20 and 202. */
const hasUnfinishedYear = (date: string) => date.startsWith('0');

const findDateField = ({ target }: Event) =>
  target instanceof HTMLInputElement && target.type === 'date' ? target : undefined;

/** Completes a year of two digits, such as 26: with 20, or with 19 if the date would be too late. */
function completeYear(date: string, max: string): string | undefined {
  const latest = max || `${new Date().getFullYear() + 20}-12-31`;
  return date.startsWith('00')
    ? ['20', '19'].map((century) => century + date.slice(2)).find((one) => one <= latest)
    : undefined;
}

/** Hides changes of a date field from the app until the year is complete. */
export function hideUnfinishedDates(): void {
  let last = '';
  const hold = (event: Event) => {
    const field = findDateField(event);
    if (!field) return;
    if (hasUnfinishedYear(field.value)) {
      event.stopImmediatePropagation();
    } else {
      last = field.value;
    }
  };
  const finish = (event: Event) => {
    const field = findDateField(event);
    if (!field || !hasUnfinishedYear(field.value)) return;
    field.value = completeYear(field.value, field.max) ?? last;
    for (const name of ['input', 'change']) {
      field.dispatchEvent(new Event(name, { bubbles: true }));
    }
  };
  for (const name of ['focus', 'input', 'change']) {
    document.addEventListener(name, hold, true);
  }
  document.addEventListener('blur', finish, true);
  document.addEventListener('keydown', (event) => event.key === 'Enter' && finish(event), true);
}
