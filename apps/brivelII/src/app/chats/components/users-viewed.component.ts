import { Component, input } from '@angular/core';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import type { Person } from '@app/shared/data/person';
import { TranslatePipe } from '@ngx-translate/core';

/** Small photos of the first people who have read a message. The parent component opens the full list. */
@Component({
  selector: 'app-users-viewed',
  imports: [DependantInEventComponent, TranslatePipe],
  template: `
    @for (contact of usersViewed().slice(0, 4); track contact.userAccountId) {
      <app-dependant-in-event imageOnly [contact]="contact" />
    }
    @if (usersViewed().length > 4) {
      <span>+ {{ usersViewed().length - 4 }}</span>
    }
    <button type="button" [attr.aria-label]="'chatView.view' | translate"></button>
  `,
  styles: `
    :host {
      position: relative;
      display: flex;
      align-items: center;
      justify-content: end;
      inline-size: fit-content;
      min-inline-size: 60px;
      font: var(--text-note);
      color: var(--ink-soft);
      cursor: pointer;
    }
    app-dependant-in-event {
      scale: 0.75;
      margin-inline-start: -12px;
    }
    span {
      margin-inline-start: 2px;
    }
    button {
      position: absolute;
      inset: -10px 0 -10px auto;
      inline-size: 60px;
    }
  `,
})
export class UsersViewedComponent {
  readonly usersViewed = input.required<Person[]>();
}
