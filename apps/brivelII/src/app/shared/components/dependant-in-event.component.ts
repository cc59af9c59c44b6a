import { booleanAttribute, Component, input } from '@angular/core';
import { fullName } from '@common/members';
import type { Person } from '../data/person';
import { UserImageComponent } from './user-image.component';

/** A small photo and the name of a person. It shows parents which of their children an event or a payment is for. */
@Component({
  selector: 'app-dependant-in-event',
  imports: [UserImageComponent],
  template: `
    <app-user-image [width]="24" [contact]="contact()" />
    <span [class.hidden]="imageOnly()">{{ withSurname() ? fullName(contact()) : contact().firstName }}</span>
  `,
  styles: `
    :host {
      display: inline-flex;
      align-items: center;
      gap: var(--space-1);
      font: var(--text-note);
    }
    app-user-image {
      outline: 2px solid var(--card);
    }
  `,
})
export class DependantInEventComponent {
  readonly contact = input.required<Person>();
  readonly imageOnly = input(false, { transform: booleanAttribute });
  /** Adds the surname, for lists of many people. */
  readonly withSurname = input(false, { transform: booleanAttribute });
  protected readonly fullName = fullName;
}
