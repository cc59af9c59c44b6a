import { Component, computed, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isDeclined, isDeletedMember, isLive, isWaiting, lacksGuardian, relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** Lists a member's guardians or dependants. */
@Component({
  selector: 'app-relatives-list',
  imports: [ionic, TranslatePipe, UserImageComponent],
  template: `
    <ion-list>
      @for (row of relatives(); track row.contact.userAccountId) {
        <ion-item button [detail]="true" (click)="relativeClick.emit(row.contact.userAccountId)">
          <app-user-image slot="start" [contact]="row.contact" aria-hidden="true" />
          <ion-label class="clip">
            <h3 class="clip">{{ row.contact.firstName }} {{ row.contact.lastName }}</h3>
            @if (row.relationship) {
              <p>{{ roles.translateRoles(row.relationship) }}</p>
            }
            @if (row.hasNoRights) {
              <p>{{ 'familyLinks.answersNot' | translate }}</p>
            }
            @if (row.isDeclined) {
              <p>{{ 'shared.requestDeclined' | translate }}</p>
            }
          </ion-label>
          @if (row.isDeleted) {
            <span slot="end" class="chip">{{ 'contactDetail.deleted' | translate }}</span>
          } @else if (row.isWaiting && !row.isDeclined) {
            <ion-icon
              slot="end"
              size="small"
              name="hourglass-outline"
              role="img"
              [attr.aria-label]="'shared.waitingToJoin' | translate"
            />
          }
        </ion-item>
        @if (row.hasNoRights && canConfirmGuardians()) {
          <ion-item button [detail]="false" (click)="confirmGuardian.emit(row.contact)">
            <ion-icon slot="start" name="checkmark" aria-hidden="true" />
            <ion-label>{{
              'contactDetail.confirmGuardian.button' | translate: { name: row.contact.firstName }
            }}</ion-label>
          </ion-item>
        }
        @if (row.lacksGuardian && canAddRelatives()) {
          <ion-item button [detail]="false" (click)="addGuardian.emit(row.contact)">
            <ion-icon slot="start" name="person-add-outline" aria-hidden="true" />
            <ion-label>{{
              'contactDetail.addGuardianFor' | translate: { name: row.contact.firstName }
            }}</ion-label>
          </ion-item>
        }
      }
    </ion-list>
  `,
})
export class RelativesListComponent {
  private readonly addressBook = inject(AddressBookService);

  protected readonly roles = inject(RoleNamesService);

  readonly contact = input.required<Contact>();
  readonly kind = input.required<'guardians' | 'dependants'>();
  readonly addressBookId = input.required<number>();
  readonly currentClub = input.required<ClubRecord>();
  /** Offers to add members to the family. */
  readonly canAddRelatives = input(false);
  /** Offers to make relatives of a child its guardians. */
  readonly canConfirmGuardians = input(false);
  /** The `userAccountId` of the relative that was tapped. */
  readonly relativeClick = output<number>();
  /** A child without a guardian, for whom the reader wants to add one. */
  readonly addGuardian = output<Contact>();
  /** A relative who should become a guardian. */
  readonly confirmGuardian = output<Contact>();

  private readonly allContacts = toSignal(this.addressBook.viewAddressBook);
  protected readonly relatives = computed(() => {
    // Reading this signal updates the list when missing relatives are loaded.
    if (!this.allContacts()) return [];

    const ids = relativeIds(this.contact()[this.kind()], this.addressBookId());
    const relatives = ids.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    return relatives.map((relative) => this.describeRelative(relative));
  });

  /** A relative, with everything that their row in the list says about them. */
  private describeRelative(relative: Contact) {
    const addressBookId = this.addressBookId();
    const relation = this.contact()[this.kind()][addressBookId]?.[relative.userAccountId];
    const isGuardian = this.kind() === 'guardians';
    const isPlayer = relative.addressLabels.some((place) => isLive(place) && place.clubRole.isPlayer);
    const clubHasWaitingRoom = !!this.currentClub().registrationSettings?.waitingRoom;
    return {
      contact: relative,
      // The relationship describes the guardian, such as "Mother". It would be wrong beside a child's name.
      relationship: (isGuardian && relation?.relationshipType) || '',
      // Coaches have to know which parents have no rights for the child.
      hasNoRights: isGuardian && relation?.guardian === false,
      isDeleted: isDeletedMember(relative),
      isWaiting: isPlayer && clubHasWaitingRoom && isWaiting(relative),
      isDeclined: isDeclined(relative),
      lacksGuardian: lacksGuardian(relative, addressBookId),
    };
  }
}
