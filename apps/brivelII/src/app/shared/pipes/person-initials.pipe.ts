import { Pipe, type PipeTransform } from '@angular/core';
import { personInitials } from '../data/person';

/** Somebody as members, the device's address book or a list entry around a member name them. */
interface Named {
  given?: string;
  family?: string;
  firstName?: string;
  lastName?: string;
  contact?: { firstName?: string; lastName?: string };
}

@Pipe({ name: 'personInitials' })
export class PersonInitialsPipe implements PipeTransform {
  transform(person: Named | undefined): string {
    const first = person?.given ?? person?.firstName ?? person?.contact?.firstName ?? '';
    const last = person?.family ?? person?.lastName ?? person?.contact?.lastName ?? '';
    return personInitials(first, last);
  }
}
