import { booleanAttribute, Component, input } from '@angular/core';
import { fullName } from '@common/members';
import type { Person } from '../data/person';
import { UserImageComponent } from './user-image.component';

/** Whom of a family something concerns: a small portrait, and the name beside it unless that is left out. */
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
  /** Among many people, first names say little. */
  readonly withSurname = input(false, { transform: booleanAttribute });
  protected readonly fullName = fullName;
}
