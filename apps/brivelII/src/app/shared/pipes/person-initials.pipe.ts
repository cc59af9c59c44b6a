import { Pipe, type PipeTransform } from '@angular/core';
import { personInitials } from '../data/person';

/**
 * A person's name in one of three formats: `given` and `family` for a contact from the device, `firstName` and `lastName`
 * for a member, or a list entry that contains a member.
 */
interface PersonName {
  given?: string;
  family?: string;
  firstName?: string;
  lastName?: string;
  contact?: { firstName?: string; lastName?: string };
}

@Pipe({ name: 'personInitials' })
export class PersonInitialsPipe implements PipeTransform {
  transform(person: PersonName | undefined): string {
    const firstName = person?.given ?? person?.firstName ?? person?.contact?.firstName ?? '';
    const lastName = person?.family ?? person?.lastName ?? person?.contact?.lastName ?? '';
    return personInitials(firstName, lastName);
  }
}
