import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { memberPicker } from '@app/contacts/contacts.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ClubService } from '@app/session/data/club.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ModalService, panel } from '@app/shared/modal.service';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSkeletonText } from '@ionic/angular/ion-skeleton-text';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { addOutline, close } from 'ionicons/icons';
import { rolesOf } from '../data/club-roles';
import { ClubRolesService } from '../data/club-roles.service';
import { editClubRoles } from '../manage-club.screens';

/** Who runs the club, and what they may do. */
@Component({
  selector: 'app-club-officers',
  imports: [
    IonButton,
    IonContent,
    IonHeader,
    IonIcon,
    IonItem,
    IonList,
    IonSkeletonText,
    StandardHeaderComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './club-officers.page.html',
  styleUrl: './club-officers.page.css',
})
export class ClubOfficersPage {
  private readonly modals = inject(ModalService);
  private readonly people = inject(ContactUtilsService);
  private readonly roles = inject(ClubRolesService);

  private readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly clubOfficers = computed(() => {
    const members = this.members()?.filter(
      (one) =>
        one.addressBookId === this.club().addressBookId &&
        !isDeletedMember(one) &&
        !isWaiting(one) &&
        (one.address.clubAccesses?.title || rolesOf(one).length),
    );
    return members && this.people.sortContacts(members);
  });
  protected readonly rolesOf = rolesOf;

  constructor() {
    addIcons({ addOutline, close });
  }

  protected async edit(contact: Contact): Promise<void> {
    await this.modals.open(editClubRoles, { contact }, panel);
  }

  protected async clear(contact: Contact): Promise<void> {
    await this.roles.clear(contact);
  }

  protected async addRole(): Promise<void> {
    const picked = await this.modals.open(memberPicker, { action: 'newChat' });
    if (typeof picked !== 'number') return;
    const contact = this.members()?.find(({ userAccountId }) => userAccountId === picked);
    if (contact) await this.edit(contact);
  }
}
