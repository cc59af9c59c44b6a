import { ageOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/**
 * Filters applicants by age, with searches such as "12", "<12" or ">8 <12". With "@1/09/2024", their age on that day is
 * compared. `parseDay` returns 0 if it can't read the day, and then their current age is used.
 */
export function filterByAge<Person extends Pick<Contact, 'dob'>>(
  people: readonly Person[],
  search: string,
  parseDay: (text: string) => number,
): Person[] {
  const words = search.trim().split(' ').filter(Boolean);
  if (!words.length) return [...people];

  const after = (sign: string) => words.find((word) => word.includes(sign))?.split(sign)[1];
  const [day, upper, lower] = [after('@'), after('<'), after('>')];
  const exact = Number(words.find((word) => !/[@<>]/.test(word)));
  const date = day ? parseDay(day) : 0;
  return people.filter(({ dob }) => {
    const age = ageOf(dob, date);
    if (age === 'Unknown' || age <= 0) return false;
    if (upper === undefined && lower === undefined) return age === exact;
    return (upper === undefined || age < Number(upper)) && (lower === undefined || age >= Number(lower));
  });
}
