/*
 * Shows the ways to add somebody and closes as soon as one of them is done or picked. Sharing and
 * copying the link are carried out here through the join link service, and the modal then closes
 * without a result. The other two rows only close it with a word, which leaves the actual adding
 * to whoever opened the modal. The optional team label goes to the link service and also helps
 * decide which rows appear.
 */
import { Component, inject, input } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { JoinLinkService } from '../data/join-link.service';

/** Offers the ways to bring somebody into the club. */
@Component({
  selector: 'app-add-member-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <h1>{{ 'addMember.addNewMember' | translate }}</h1>
      <ion-list>
        <ion-item button [detail]="false" (click)="shareUrl()">
          <ion-icon slot="start" name="share-outline" aria-hidden="true" />
          <ion-label>
            <h3>{{ 'addMember.shareUrl' | translate }}</h3>
            <p>{{ 'addMember.shareUrlText' | translate }}</p>
          </ion-label>
        </ion-item>
        <!-- Without a team, this invites people to the club, and coaches have no right to do so. -->
        @if (contactLabel() || rights().canManageMembers) {
          <ion-item button [detail]="false" (click)="fromContacts()">
            <ion-icon slot="start" name="book-outline" aria-hidden="true" />
            <ion-label>
              <h3>{{ 'addMember.inviteContacts' | translate }}</h3>
              <p>{{ 'addMember.inviteContactsText' | translate }}</p>
            </ion-label>
          </ion-item>
        }
        @if (canAddIndividual()) {
          <ion-item button [detail]="false" (click)="addIndividual()">
            <ion-icon slot="start" name="person-add-outline" aria-hidden="true" />
            <ion-label>
              <h3>{{ 'addMember.individual' | translate }}</h3>
              <p>{{ 'addMember.individualText' | translate }}</p>
            </ion-label>
          </ion-item>
        }
        <ion-item button [detail]="false" (click)="copyLink()">
          <ion-icon slot="start" name="link-outline" aria-hidden="true" />
          <ion-label>
            <h3>{{ 'addMember.copyLink' | translate }}</h3>
            <p>{{ 'addMember.copyLinkText' | translate }}</p>
          </ion-label>
        </ion-item>
      </ion-list>
    </ion-content>
  `,
  styles: `
    h1 {
      font: var(--kit-title);
    }
  `,
})
export class AddMemberOptionsComponent extends ModalScreen<'fromContacts' | 'individual'> {
  private readonly joinLinks = inject(JoinLinkService);
  protected readonly rights = inject(RightsService).rights;

  /**
   * Undefined when no team was given; the link methods then pass on undefined. With a label, the
   * contacts row appears even for somebody without `canManageMembers`.
   */
  readonly contactLabel = input<ContactLabel>();
  /** False for officers who may neither decide who is in the club nor manage a team. They can still share the link. */
  readonly canAddIndividual = input.required<boolean>();

  /**
   * Closes only after the service's promise has resolved. If it rejects, `close` isn't reached and
   * the options stay open.
   */
  protected async shareUrl(): Promise<void> {
    await this.joinLinks.shareClubLink(this.contactLabel());
    await this.close();
  }

  /**
   * The word is the whole result: the opener can tell this choice from `individual`, and both from
   * the link methods, which pass nothing.
   */
  protected async fromContacts(): Promise<void> {
    await this.close('fromContacts');
  }

  /**
   * Doesn't check `canAddIndividual` itself, but relies on the template to leave out the row.
   */
  protected async addIndividual(): Promise<void> {
    await this.close('individual');
  }

  protected async copyLink(): Promise<void> {
    await this.joinLinks.copyLink(this.contactLabel());
    await this.close();
  }
}
