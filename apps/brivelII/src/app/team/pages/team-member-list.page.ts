/*
 * Lists the people of one team, with a switch that adds guardians to the members. The contacts are
 * narrowed in two steps, first to everybody with a role in the team and then to its members, and
 * the template shows one of these two lists. For managers, the member list also starts a request
 * for the required memberships, whose result decorates the rows when it arrives. Adding members is
 * left to the opener, which learns of it through the value that the modal closes with.
 */
import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddContactService } from '@app/contacts/data/add-contact.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { contactDetail } from '@app/member/member.screens';
import {
  TeamRequirementsService,
  withCheckedMembership,
} from '@app/payments/invoices/data/team-requirements.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { RequiredTeamProductsComponent } from '@app/shared/components/required-team-products.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { isTeamMember, rolesInTeam } from '../data/team-people';

/** The members of a team with their roles. A tap opens the page of a member. */
@Component({
  selector: 'app-team-member-list',
  imports: [ionic, ModalHeadComponent, ContactRowComponent, RequiredTeamProductsComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="contactLabel().name" />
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
        @for (contact of shownMembers(); track contact.userAccountId) {
          <app-contact
            [noTeams]="true"
            [contact]="withCheckedMembership(contact, requirements())"
            [roleInTeam]="contactLabel().contactLabelId"
            [members]="contactsById()"
            [checkedMembership]="isManager()"
            [requiredTeamProducts]="requirements()?.members?.get(contact.userAccountId)?.products"
            (click)="openContact(contact)"
          />
        } @empty {
          <p class="empty">{{ 'teamPage.nobody' | translate }}</p>
        }
      </div>
      @if (requirements()?.products; as products) {
        @if (products.length) {
          <app-required-team-products [requiredTeamProducts]="products" />
        }
      }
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
  /**
   * Null if the modal was opened without a page stack. A tap on a member then does nothing.
   */
  private readonly stack = inject(IonNav, { optional: true });
  private readonly adding = inject(AddContactService);
  private readonly teamRequirements = inject(TeamRequirementsService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly latestContacts = toSignal(inject(AddressBookService).watchViewAddressBook());

  readonly contactLabel = input.required<ContactLabel>();
  /**
   * Decides three things: whether the requirements are requested, whether rows get the checked
   * membership flag, and whether the buttons to add and invite appear.
   */
  readonly isManager = input.required<boolean>();
  readonly allContacts = input.required<Contact[]>();

  protected readonly showGuardians = signal(false);
  /**
   * The list from the opener fills the gap until the address book emits. From then on the live
   * contacts win, so later changes appear while the modal is open.
   */
  private readonly contacts = computed(() => this.latestContacts() ?? this.allContacts());
  /**
   * Covers all contacts and not just this team, and gives the rows a lookup by account id. If an
   * id occurred twice, the last contact would win.
   */
  protected readonly contactsById = computed(
    () => new Map(this.contacts().map((contact) => [contact.userAccountId, contact])),
  );
  private readonly membersAndGuardians = computed(() => {
    const team = this.contactLabel();
    // One role in the team is enough to be kept here, so this list is the wider one that the
    // member list is filtered from.
    const contactsInTeam = this.contacts().filter((contact) => rolesInTeam(contact, team).length > 0);
    return this.contactUtils.sortPlayers(contactsInTeam, team.contactLabelId);
  });
  /**
   * Filtering keeps the order, so the members need no sorting of their own.
   */
  private readonly members = computed(() =>
    this.membersAndGuardians().filter((contact) => isTeamMember(contact, this.contactLabel())),
  );
  /**
   * Comparing lengths is enough because the members are a subset of the other list. With 14 people
   * in the team and 12 members, 12 < 14 shows the switch; with 14 members it stays hidden.
   */
  protected readonly hasGuardians = computed(() => this.members().length < this.membersAndGuardians().length);
  protected readonly shownMembers = computed(() =>
    this.showGuardians() ? this.membersAndGuardians() : this.members(),
  );

  /** The memberships that the team requires. Only managers see them. */
  private readonly requirementsResource = resource({
    params: shallowEqualComputed(() => {
      const label = this.contactLabel();
      const members = this.members();
      const needsRequirements = this.isManager() && members.length > 0;
      // Undefined keeps the resource idle, so nothing is requested for people who aren't managers
      // or for a team without members. Guardians aren't part of the request, even when they are
      // shown.
      return needsRequirements ? { label, members } : undefined;
    }),
    loader: ({ params: { label, members } }) =>
      this.teamRequirements.getRequirements([label.contactLabelId], members),
  });
  /**
   * Reading value() after a failed request would throw. Undefined instead leaves the list usable,
   * just without required products.
   */
  protected readonly requirements = computed(() =>
    this.requirementsResource.hasValue() ? this.requirementsResource.value() : undefined,
  );

  /**
   * Templates can call only what the class exposes, so the imported function needs a field.
   */
  protected readonly withCheckedMembership = withCheckedMembership;

  protected async openContact({ userAccountId }: Contact): Promise<void> {
    // Without a stack, the optional call also skips its argument, so the detail page isn't even
    // loaded.
    await this.stack?.push(await contactDetail(), { contactId: userAccountId });
  }

  /** Invites somebody who isn't in the club yet. */
  protected async invite(): Promise<void> {
    // Unlike addMembersToTeam, this doesn't close the list itself.
    await this.adding.showOptions(this.contactLabel());
  }

  protected async addMembersToTeam(): Promise<void> {
    // The team page waits for this value in showMembers and then opens its own dialog for choosing
    // people. A renamed value must change in both places.
    await this.close('addMembers');
  }
}
