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
    const background = `color-mix(in oklab, ${colour} 34%, white)`;
    const textColour = `color-mix(in oklab, ${colour} 38%, black)`;
    return `background-color:${background};color:${textColour}`;
  }
}
