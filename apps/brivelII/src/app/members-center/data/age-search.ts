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
  const searchWords = search.trim().split(' ').filter(Boolean);
  if (!searchWords.length) return [...people];

  const textAfter = (sign: string) => searchWords.find((word) => word.includes(sign))?.split(sign)[1];
  const dayText = textAfter('@');
  const date = dayText ? parseDay(dayText) : 0;
  const maximumAge = textAfter('<');
  const minimumAge = textAfter('>');
  const exactAge = Number(searchWords.find((word) => !/[@<>]/.test(word)));
  const hasLimits = maximumAge !== undefined || minimumAge !== undefined;
  const matchesSearch = (age: number) => {
    if (!hasLimits) return age === exactAge;

    const isYoungEnough = maximumAge === undefined || age < Number(maximumAge);
    const isOldEnough = minimumAge === undefined || age >= Number(minimumAge);
    return isYoungEnough && isOldEnough;
  };
  return people.filter(({ dob }) => {
    const age = ageOf(dob, date);
    return age !== 'Unknown' && age > 0 && matchesSearch(age);
  });
}
