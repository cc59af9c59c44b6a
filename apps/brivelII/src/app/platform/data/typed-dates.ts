/** After each digit of the year, browsers name a date: in the year 2, 20, 202 and then 2026. */
const isUnfinished = (date: string) => date.startsWith('0');

const dateField = ({ target }: Event) =>
  target instanceof HTMLInputElement && target.type === 'date' ? target : undefined;

/** The nearest year that ends with these two digits, as people write them. */
function nearest(date: string, max: string): string | undefined {
  const latest = max || `${new Date().getFullYear() + 20}-12-31`;
  return date.startsWith('00')
    ? ['20', '19'].map((century) => century + date.slice(2)).find((one) => one <= latest)
    : undefined;
}

/** The app hears of a date that somebody types once its year is whole. */
export function holdTypedDates(): void {
  let last = '';
  const hold = (event: Event) => {
    const field = dateField(event);
    if (!field) return;
    if (isUnfinished(field.value)) {
      event.stopImmediatePropagation();
    } else {
      last = field.value;
    }
  };
  const finish = (event: Event) => {
    const field = dateField(event);
    if (!field || !isUnfinished(field.value)) return;
    field.value = nearest(field.value, field.max) ?? last;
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
