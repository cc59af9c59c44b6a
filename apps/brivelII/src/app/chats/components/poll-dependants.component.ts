import { Component, computed, inject, input, signal } from '@angular/core';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { Person } from '@app/shared/data/person';
import { ionic } from '@app/shared/ionic';
import type { CurrentUser } from '@common/wire/session';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** Whether a member has chosen a certain answer. */
export interface Answering {
  userAccountId: number;
  checked: boolean;
}

/** Asks for which members of the family an answer counts. Closes with those for whom this has changed. */
@Component({
  selector: 'app-poll-dependants',
  imports: [ionic, TranslatePipe, UserImageComponent],
  template: `
    <header>
      <h2>{{ 'chatView.polls.forWhom' | translate }}</h2>
      <ion-button size="small" (click)="done()">{{ 'chatView.polls.done' | translate }}</ion-button>
    </header>
    <ion-list lines="none">
      @for (row of rows(); track row.userAccountId) {
        <ion-item>
          @if (row.person; as person) {
            <app-user-image slot="start" aria-hidden="true" [width]="32" [contact]="person" />
          }
          <ion-checkbox
            justify="space-between"
            [checked]="row.checked"
            (ionChange)="set(row.userAccountId, $event.detail.checked)"
          >
            {{ row.person?.firstName }} {{ row.person?.lastName }}
          </ion-checkbox>
        </ion-item>
      }
    </ion-list>
  `,
  styles: `
    header {
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--space-3);
      padding: var(--space-3) var(--space-4) 0;
    }
    h2 {
      font: var(--text-name);
    }
  `,
})
export class PollDependantsComponent {
  private readonly popovers = inject(PopoverController);

  /** The person's children in the chat, followed by the person. */
  readonly people = input.required<Answering[]>();
  readonly usersMap = input.required<ReadonlyMap<number, Person>>();
  readonly currentUser = input.required<CurrentUser>();

  private readonly changed = signal<ReadonlyMap<number, boolean>>(new Map());
  protected readonly rows = computed(() =>
    this.people().map(({ userAccountId, checked }) => ({
      userAccountId,
      checked: this.changed().get(userAccountId) ?? checked,
      person:
        this.usersMap().get(userAccountId) ??
        (userAccountId === this.currentUser().userAccountId ? this.currentUser() : undefined),
    })),
  );

  protected set(userAccountId: number, checked: boolean): void {
    this.changed.update((others) => new Map([...others, [userAccountId, checked]]));
  }

  protected async done(): Promise<void> {
    const answers = this.rows().filter(({ userAccountId }) => this.changed().has(userAccountId));
    await this.popovers.dismiss(answers.map(({ userAccountId, checked }) => ({ userAccountId, checked })));
  }
}
