import { Pipe, type PipeTransform } from '@angular/core';
import { type Person, personColour } from '../data/person';

/**
 * Returns styles with a person's colour, for elements other than `app-user-image`. Use it as `[style]="member |
 * personColour"` on an `.avatar`.
 */
@Pipe({ name: 'personColour' })
export class PersonColourPipe implements PipeTransform {
  transform(person: Partial<Person> | undefined): string {
    const colour = personColour(person);
    const mixed = (share: number, other: string) => `color-mix(in oklab, ${colour} ${share}%, ${other})`;
    return `background-color:${mixed(34, 'white')};color:${mixed(38, 'black')}`;
  }
}
