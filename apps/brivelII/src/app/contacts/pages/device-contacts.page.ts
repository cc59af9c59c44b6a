/*
 * Shows the device's contacts with a search and closes with those that were ticked. The search
 * only affects what is visible, while the selection is kept in a separate set, so ticks survive a
 * change of the search text.
 */
import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, input, signal } from '@angular/core';
import type { DeviceContact } from '@app/platform/data/device-contacts.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { searchDeviceContacts } from '../data/device-people';

/** Lets the person choose contacts from their device. */
@Component({
  selector: 'app-device-contacts',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    TranslatePipe,
  ],
  templateUrl: './device-contacts.page.html',
  styleUrl: './device-contacts.page.css',
})
export class DeviceContactsComponent extends ModalScreen<DeviceContact[]> {
  readonly contacts = input.required<DeviceContact[]>();

  protected readonly searchText = signal('');
  protected readonly visibleContacts = computed(() =>
    searchDeviceContacts(this.contacts(), this.searchText()),
  );
  /**
   * Holds the contact objects themselves, so membership depends on identity: an equal copy of a
   * contact wouldn't count as selected.
   */
  protected readonly selectedContacts = signal<ReadonlySet<DeviceContact>>(new Set());

  protected setSelected(contact: DeviceContact, isChecked: boolean): void {
    // A fresh Set makes the signal notify its readers. Ticking a contact twice has no further
    // effect.
    const checked = new Set(this.selectedContacts());
    if (isChecked) {
      checked.add(contact);
    } else {
      checked.delete(contact);
    }
    this.selectedContacts.set(checked);
  }

  /** Returns all selected contacts, including those that the search hides at the moment. */
  protected async import(): Promise<void> {
    // The result has the order of `contacts`, not of the ticking, and is an empty array if nothing
    // was ticked.
    await this.close(this.contacts().filter((contact) => this.selectedContacts().has(contact)));
  }
}
