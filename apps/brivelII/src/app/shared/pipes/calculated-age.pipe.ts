import { Pipe, type PipeTransform } from '@angular/core';
import { ageOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** Returns undefined without a date of birth, and an empty text if the date isn't valid. */
@Pipe({ name: 'calculatedAge' })
export class CalculatedAgePipe implements PipeTransform {
  transform(member: Pick<Contact, 'dob'>): number | '' | undefined {
    if (!member.dob) return undefined;
    const age = ageOf(member.dob);
    return age === 'Unknown' ? '' : age;
  }
}
