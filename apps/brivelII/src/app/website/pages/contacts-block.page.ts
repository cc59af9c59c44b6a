/*
 * Edits a list of contacts in two views of one modal: the list itself and, while `selectedContact`
 * is set, a form for a single entry. The form works on copies of the entry, which reach `contacts`
 * through `saveContact()`; the Done button then closes the modal with `contacts`. Both levels
 * notice changes by comparing references, so an edit has to produce a new object or array instead
 * of altering the old one. Names, pictures and ages aren't part of an entry but are looked up in
 * the address book by `userAccountId`.
 */
import { CdkDrag, type CdkDragDrop, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { EverybodyService } from '@app/contacts/data/everybody.service';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { EmailService } from '@app/shared/data/email.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { fullName, hasRefusedPhotos, isAdultMember } from '@common/members';
import type { BlockContact } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { EntryToolsComponent } from '../components/entry-tools.component';
import { SiteMembersService } from '../data/site-members.service';
import { withItemMoved } from '../data/with-item-moved';

/** Chooses the members to show in a block of a page, with their roles in the club. */
@Component({
  selector: 'app-site-contacts-editor',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkDrag,
    CdkDropList,
    DragGripComponent,
    EntryToolsComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  template: `
    <app-modal-head
      [title]="(selectedContact() ? 'website.blocks.addContact' : 'website.blocks.editContacts') | translate"
      [showBackButton]="!!selectedContact()"
      (backClicked)="leaveContact()"
    />
    <ion-content>
      @if (selectedContact(); as entry) {
        <div class="who">
          @if (memberOf(entry); as contact) {
            <app-user-image [contact]="contact" [noImage]="!entry.useProfileImage || refusesPhotos(entry)" />
          }
          <h2>{{ nameOf(entry) }}</h2>
        </div>
        @if (members.exclusionReason(entry.userAccountId); as why) {
          <p class="soft out"><ion-icon name="eye-off-outline" />{{ why | translate }}</p>
        }
        <ion-input
          labelPlacement="stacked"
          [label]="'website.blocks.role' | translate"
          [value]="entry.title"
          (ionInput)="selectedContact.set({ ...entry, title: $event.detail.value ?? '' })"
        />
        @if (refusesPhotos(entry)) {
          <p class="soft out"><ion-icon name="eye-off-outline" />{{ 'website.leftOut.photo' | translate }}</p>
        } @else {
          <ion-toggle
            [checked]="!!entry.useProfileImage"
            (ionChange)="selectedContact.set({ ...entry, useProfileImage: $event.detail.checked })"
            >{{ 'website.blocks.portrait' | translate }}</ion-toggle
          >
        }
        <ion-toggle
          [checked]="!!entry.canMessage"
          (ionChange)="selectedContact.set({ ...entry, canMessage: $event.detail.checked })"
          >{{ 'website.blocks.canMessage' | translate }}</ion-toggle
        >
        @if (entry.canMessage && isChild(entry)) {
          <p class="soft">{{ 'website.blocks.messagesToChild' | translate }}</p>
        }
      } @else {
        @if (contacts().length) {
          <h2 class="head">{{ 'website.blocks.currentContacts' | translate }}</h2>
        }
        <ul class="card list" cdkDropList (cdkDropListDropped)="reorderItems($event)">
          @for (entry of contacts(); track entry.userAccountId) {
            <li cdkDrag cdkDragLockAxis="y">
              @if (contacts().length > 1) {
                <app-drag-grip [entryName]="nameOf(entry)" />
              }
              @if (memberOf(entry); as contact) {
                <app-user-image
                  [contact]="contact"
                  [noImage]="!entry.useProfileImage || refusesPhotos(entry)"
                />
              }
              <span>
                <strong class="clip">{{ nameOf(entry) }}</strong>
                <span class="soft">{{ entry.title }}</span>
                @if (members.exclusionReason(entry.userAccountId); as why) {
                  <span class="soft out"><ion-icon name="eye-off-outline" />{{ why | translate }}</span>
                }
              </span>
              <app-entry-tools
                [name]="nameOf(entry)"
                (edit)="openContact(entry)"
                (remove)="removeContact(entry)"
              />
            </li>
          } @empty {
            <li class="none">{{ 'website.blocks.noContacts' | translate }}</li>
          }
        </ul>
        <ion-button fill="outline" (click)="addContact()">
          <ion-icon slot="start" name="add-outline" />{{ 'website.blocks.addContact' | translate }}
        </ion-button>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (selectedContact(); as entry) {
          <ion-button expand="block" (click)="saveContact(entry)">{{
            'website.blocks.keepContact' | translate
          }}</ion-button>
        } @else {
          <ion-button
            expand="block"
            [disabled]="!contacts().length && !contactList().length"
            (click)="close(contacts())"
            >{{ 'Done' | translate }}</ion-button
          >
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .who {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
    h2 {
      font: var(--kit-title);
    }
    li {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: 60px;
      padding: var(--space-2) 0 var(--space-2) var(--space-2);
      background: var(--card);
    }
    .out {
      display: flex;
      align-items: center;
      gap: var(--space-1);
    }
    .none {
      padding-inline-start: var(--space-4);
    }
    li > span {
      flex: 1;
      min-inline-size: 0;
    }
  `,
})
export class SiteContactsEditorComponent extends FormScreen<BlockContact[]> {
  private readonly addressBook = inject(AddressBookService);
  private readonly emails = inject(EmailService);
  private readonly everybody = inject(EverybodyService);
  /**
   * Protected because the template asks it for the reason why a contact is left out. Such a
   * contact stays in the list and can still be edited.
   */
  protected readonly members = inject(SiteMembersService);
  private readonly modals = inject(ModalService);

  /**
   * The template also uses its length: Done is disabled if both this list and `contacts` are
   * empty. An empty result is therefore possible only when it clears a list that had entries.
   */
  readonly contactList = input.required<BlockContact[]>();

  /** `memberOf()` reads this signal, so that names and pictures appear as soon as the members are loaded. */
  private readonly updateOnNewMembers = toSignal(this.addressBook.viewAddressBook);
  /**
   * Starts as the very array of the input. If the input receives another array, this signal takes
   * that one and drops the edits made so far.
   */
  protected readonly contacts = linkedSignal(() => this.contactList());
  /**
   * Compares the arrays themselves, not their entries. Removing a member and adding the same one
   * again still counts as a change.
   */
  protected readonly hasChanges = computed(() => this.contacts() !== this.contactList());
  /**
   * Undefined while the list is shown. Each input in the form replaces the value with a changed
   * copy, so the entry in `contacts` keeps its old values until the form is saved.
   */
  protected readonly selectedContact = signal<BlockContact | undefined>(undefined);
  /** The contact as it was when its form was opened, to notice changes. */
  private contactWhenOpened?: BlockContact;

  /** The back button first closes the form of a single contact. */
  protected override async canLeave(): Promise<boolean> {
    // While the form is open, the answer is false even if the person agrees to discard the
    // changes. One step back leads to the list, and only the next one can leave the modal.
    if (!this.selectedContact()) return super.canLeave();
    await this.leaveContact();
    return false;
  }

  protected async leaveContact(): Promise<void> {
    // Typing a letter and deleting it again also counts as a change, because each input creates a
    // new object.
    const hasChanged = this.selectedContact() !== this.contactWhenOpened;
    // The question is asked only if something has changed. If the person declines,
    // `selectedContact` keeps its value and the form stays open with it.
    if (!hasChanged || (await this.alerts.confirmDiscard())) {
      this.selectedContact.set(undefined);
    }
  }

  protected openContact(contact: BlockContact): void {
    // Both fields must get the same object, otherwise a form that was just opened would already
    // count as changed. This also holds for a newly picked member, who can be dropped without a
    // question as long as nothing was edited.
    this.contactWhenOpened = contact;
    this.selectedContact.set(contact);
  }

  protected memberOf({ userAccountId }: BlockContact) {
    // The result isn't needed here. Reading the signal is what makes the template depend on it, so
    // this line must stay although it looks like it has no effect.
    this.updateOnNewMembers();
    return this.addressBook.getContactSync(userAccountId);
  }

  protected nameOf(contact: BlockContact): string {
    const member = this.memberOf(contact);
    // Empty as long as the member isn't found, so the row still appears, only without a name.
    return member ? fullName(member) : '';
  }

  protected isChild(contact: BlockContact): boolean {
    const member = this.memberOf(contact);
    // A member who isn't found doesn't count as a child, so the note about messages to children is
    // missing until the lookup succeeds.
    return !!member && !isAdultMember(member);
  }

  protected refusesPhotos(contact: BlockContact): boolean {
    const member = this.memberOf(contact);
    // A refusal doesn't alter `useProfileImage` in the entry. The template hides the picture
    // regardless of that setting and shows a note in place of the toggle.
    return !!member && hasRefusedPhotos(member);
  }

  protected async addContact(): Promise<void> {
    // Members who are already listed aren't offered again. This keeps `userAccountId` unique,
    // which the row tracking, `saveContact()` and `removeContact()` rely on. With 3 and 7 in the
    // list and 3, 5, 7 and 9 in the club, the person can choose 5 or 9.
    const idsInList = new Set(this.contacts().map(({ userAccountId }) => userAccountId));
    const allMembers = await this.everybody.loadAllMembers();
    const members = allMembers.filter(({ userAccountId }) => !idsInList.has(userAccountId));
    const selectedMember = await this.modals.open(selectContact, { members });
    // The selection can also end with the text 'none' instead of a member. Like a cancelled
    // selection, it leaves everything as it was.
    if (!selectedMember || selectedMember === 'none') return;

    const { userAccountId, address } = selectedMember;
    const title = address.clubAccesses?.title ?? '';
    // Adults start with their picture shown, others without it. Messages start switched off for
    // everybody. Both are only defaults that the form can change.
    const useProfileImage = isAdultMember(selectedMember);
    // The new contact isn't in `contacts` yet. It gets there, with its encrypted id, when the form
    // is saved.
    this.openContact({ userAccountId, title, useProfileImage, canMessage: false });
  }

  /**
   * Adds a contact to the list, or updates it there. The website uses an encrypted id, which doesn't reveal the member.
   */
  protected async saveContact(contact: BlockContact): Promise<void> {
    // Comes before any change, so if the id can't be fetched, the list stays as it was and the
    // form stays open.
    const encryptId = await this.emails.getEmbedEncryptedId(contact.userAccountId);
    const savedContact: BlockContact = { ...contact, encryptId };
    const isSameMember = ({ userAccountId }: BlockContact) => userAccountId === contact.userAccountId;
    this.contacts.update((contacts) => {
      // Decides between adding and replacing by the member's id. With 3 and 7 in the list, saving
      // 9 gives 3, 7, 9, while saving 3 replaces the first entry and keeps its position.
      const isInList = contacts.some(isSameMember);
      if (!isInList) return [...contacts, savedContact];
      return contacts.map((other) => (isSameMember(other) ? savedContact : other));
    });
    // Set directly instead of through `leaveContact()`, which would ask whether to discard the
    // changes that were just saved.
    this.selectedContact.set(undefined);
  }

  protected removeContact({ userAccountId }: BlockContact): void {
    // `filter()` returns a new array, which `hasChanges` needs to notice the removal.
    this.contacts.update((contacts) => contacts.filter((other) => other.userAccountId !== userAccountId));
  }

  protected reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    // The drop list only reports the two positions, and the new order has to be stored here. The
    // positions fit `contacts` because the template renders one draggable row per entry, in the
    // same order.
    this.contacts.update((contacts) => withItemMoved(contacts, previousIndex, currentIndex));
  }
}
