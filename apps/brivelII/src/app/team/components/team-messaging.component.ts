/*
 * Derives the key contacts and the email address of a team from its inputs, and offers ways to
 * reach them. Tapping a person leads to a page or a chat depending on the viewer's role, tapping
 * the address copies it, and the last row opens the team chat. The computed values follow the
 * inputs, so another label updates the people, the address and the notice about closed groups
 * together.
 */
import { Component, computed, inject, input } from '@angular/core';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { contactDetail } from '@app/member/member.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { keyContacts } from '../data/team-people';

/** Lists the managers of a team, its email address and its chat. */
@Component({
  selector: 'app-team-messaging',
  imports: [ionic, TranslatePipe, UserImageComponent],
  template: `
    @if (contactPeople().length) {
      <h2 class="head">{{ 'teamPage.keyContacts' | translate }}</h2>
      <ion-list>
        @for (person of contactPeople(); track person.contact.userAccountId) {
          <ion-item button [detail]="isManager()" (click)="openMemberOrChat(person.contact)">
            <app-user-image slot="start" [contact]="person.contact" aria-hidden="true" />
            <ion-label>
              <h3>{{ person.contact.firstName }} {{ person.contact.lastName }}</h3>
              <p>{{ person.teams }}</p>
            </ion-label>
            @if (!isManager()) {
              <ion-icon slot="end" name="chatbubbles-outline" aria-hidden="true" />
            }
          </ion-item>
        }
      </ion-list>
    }
    @if (!isOpenGroup()) {
      <p class="soft">{{ (isManager() ? 'teamPage.closedMail' : 'teamPage.closed') | translate }}</p>
    }
    @if (teamEmail() && (!isGuardian() || contactLabel().displayTeam) && (isOpenGroup() || isManager())) {
      <div class="head">
        <h2>{{ 'teamPage.teamEmail' | translate }}</h2>
        <button type="button" [attr.aria-label]="'teamPage.aboutEmail' | translate" (click)="aboutEmail()">
          <ion-icon name="play-circle-outline" />
        </button>
      </div>
      <ion-list>
        <ion-item button [detail]="false" (click)="emailTeam()">
          @let parts = teamEmail()?.split('@');
          <ion-label class="address">{{ parts?.[0] }}<wbr />&#64;{{ parts?.[1] }}</ion-label>
          <ion-icon
            slot="end"
            name="copy-outline"
            [attr.aria-label]="'teamPage.copy' | translate"
            role="img"
          />
        </ion-item>
      </ion-list>
    }
    @if (canMessage()) {
      <h2 class="head">{{ 'teamPage.teamChat' | translate }}</h2>
      <ion-list>
        <ion-item button [disabled]="teamChat.running()" (click)="teamChat.run()">
          <ion-icon slot="start" name="chatbubbles-outline" aria-hidden="true" />
          <ion-label>{{ 'teamPage.startTeamChat' | translate }}</ion-label>
        </ion-item>
      </ion-list>
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
    }
    .address {
      overflow-wrap: anywhere;
      white-space: normal;
    }
  `,
})
export class TeamMessagingComponent {
  private readonly alerts = inject(AlertsService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clipboard = inject(ClipboardService);
  private readonly modals = inject(ModalService);
  private readonly roles = inject(RoleNamesService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);

  readonly contactLabel = input.required<ContactLabel>();
  readonly labels = input.required<ContactLabel[]>();
  readonly contacts = input.required<Contact[]>();
  readonly isManager = input.required<boolean>();
  readonly isGuardian = input.required<boolean>();
  readonly canMessage = input.required<boolean>();
  /** The club's code, such as "saltmarsh". */
  readonly club = input.required<string>();

  /**
   * Recomputed when the contacts, the team's label or the list of labels changes. The template
   * hides the heading as well when the result is empty.
   */
  protected readonly contactPeople = computed(() => {
    // Wrapped in an arrow function so that `translateRoles` keeps its service as `this` when
    // `keyContacts` calls it.
    const translateRole = (role: string) => this.roles.translateRoles(role);
    return keyContacts(this.contacts(), this.contactLabel(), this.labels(), translateRole);
  });
  /**
   * Only an explicit `false` closes the group; a missing value counts as open. In a closed group,
   * everybody sees a notice, and only managers can still see the email address.
   */
  protected readonly isOpenGroup = computed(() => this.contactLabel().displayCommunications !== false);
  protected readonly teamEmail = computed(() => {
    const { emailUserName } = this.contactLabel();
    // For the user name "u12" and the club "saltmarsh", the address starts with "u12.saltmarsh"
    // before the `@`. Without a user name the result is falsy, and the template leaves out the
    // email section instead of showing half an address.
    return emailUserName && `${emailUserName}.${this.club()}@${Environment.teamMailDomain}`;
  });

  /**
   * A task rather than a plain method, because the template disables the row while it is running,
   * so a second tap can't start another search. The label is read at each run, so the chat belongs
   * to the team shown at that moment.
   */
  protected readonly teamChat = new Task(() => {
    return this.chatOpener.findAndOpenStandardChat(this.contactLabel());
  });

  /** Opens the member's page for managers, and a chat with the member for everybody else. */
  protected async openMemberOrChat({ userAccountId }: Contact): Promise<void> {
    if (this.isManager()) {
      await this.modals.open(contactDetail, { contactId: userAccountId }, sidePanel);
    } else {
      await this.chatOpener.closeModalsAndOpenChat(userAccountId);
    }
  }

  protected async aboutEmail(): Promise<void> {
    await this.tutorials.openTutorial('teamMail', '');
  }

  /**
   * Sends no email itself. It copies the address, and then a toast and a message tell the person
   * about it.
   */
  protected async emailTeam(): Promise<void> {
    try {
      // The fallback is there for the type: the row that calls this is rendered only when there is
      // an address.
      await this.clipboard.write({ string: this.teamEmail() ?? '' });
    } catch (error) {
      console.warn('The address could not be copied', error);
      await this.toasts.presentToast('teamPage.notCopied');
      // Leaves before the messages below, which would otherwise claim that the address was copied.
      return;
    }
    // Neither call is awaited, so the message doesn't wait for the toast to finish.
    void this.toasts.presentToast('teamPage.copied');
    void this.alerts.showMessage('teamPage.emailTitle', 'teamPage.emailText');
  }
}
