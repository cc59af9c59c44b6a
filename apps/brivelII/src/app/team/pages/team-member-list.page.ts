import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { contactDetail } from '@app/member/member.screens';
import { AddContactService } from '@app/contacts/data/add-contact.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { isMember, placesOn } from '../data/team-people';

/** The members of a team with their parts in it. A tap opens one on the same stack. */
@Component({
  selector: 'app-team-member-list',
  imports: [ionic, ContactRowComponent, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1 class="clip">{{ contactLabel().name }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="close()">
            <ion-icon slot="icon-only" name="close-outline" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      @if (hasGuardians()) {
        <ion-list>
          <ion-item>
            <ion-toggle [checked]="showGuardians()" (ionChange)="showGuardians.set($event.detail.checked)">
              {{ 'teamPage.showGuardians' | translate }}
            </ion-toggle>
          </ion-item>
        </ion-list>
      }
      <div class="card list">
        @for (contact of shown(); track contact.userAccountId) {
          <app-contact
            [noTeams]="true"
            [contact]="contact"
            [roleInTeam]="contactLabel().contactLabelId"
            [members]="byId()"
            (click)="openContact(contact)"
          />
        } @empty {
          <p class="empty">{{ 'teamPage.nobody' | translate }}</p>
        }
      </div>
      @if (isManager()) {
        <ion-button expand="block" fill="outline" (click)="addMembersToTeam()">
          <ion-icon slot="start" name="person-add-outline" />
          {{ 'teamPage.addMember' | translate }}
        </ion-button>
        <ion-button expand="block" fill="clear" (click)="invite()">
          {{ 'teamPage.invite' | translate }}
        </ion-button>
      }
    </ion-content>
  `,
})
export class TeamMemberListComponent extends ModalScreen<'addMembers'> {
  private readonly stack = inject(IonNav, { optional: true });
  private readonly adding = inject(AddContactService);
  private readonly people = inject(ContactUtilsService);
  private readonly newest = toSignal(inject(AddressBookService).watchViewAddressBook());

  readonly contactLabel = input.required<ContactLabel>();
  readonly isManager = input.required<boolean>();
  readonly allContacts = input.required<Contact[]>();

  protected readonly showGuardians = signal(false);
  private readonly contacts = computed(() => this.newest() ?? this.allContacts());
  protected readonly byId = computed(
    () => new Map(this.contacts().map((contact) => [contact.userAccountId, contact])),
  );
  private readonly everybody = computed(() =>
    this.people.sortPlayers(
      this.contacts().filter((contact) => placesOn(contact, this.contactLabel()).length),
      this.contactLabel().contactLabelId,
    ),
  );
  private readonly members = computed(() =>
    this.everybody().filter((contact) => isMember(contact, this.contactLabel())),
  );
  protected readonly hasGuardians = computed(() => this.members().length < this.everybody().length);
  protected readonly shown = computed(() => (this.showGuardians() ? this.everybody() : this.members()));

  constructor() {
    super();
  }

  protected async openContact({ userAccountId }: Contact): Promise<void> {
    await this.stack?.push(await contactDetail(), { contactId: userAccountId });
  }

  /** Somebody who isn't in the club yet. */
  protected async invite(): Promise<void> {
    await this.adding.showOptions(this.contactLabel(), () => undefined);
  }

  protected async addMembersToTeam(): Promise<void> {
    await this.close('addMembers');
  }
}
