import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, input, signal } from '@angular/core';
import type { DeviceContact } from '@app/platform/data/device-contacts.service';
import { ModalScreen } from '@app/shared/modal.service';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonCheckbox } from '@ionic/angular/ion-checkbox';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonSearchbar } from '@ionic/angular/ion-searchbar';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { personCircleOutline } from 'ionicons/icons';
import { searchDeviceContacts } from '../data/device-people';

/** Chooses among the contacts of the device. */
@Component({
  selector: 'app-device-contacts',
  imports: [
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    IonButton,
    IonButtons,
    IonCheckbox,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonItem,
    IonSearchbar,
    IonTitle,
    IonToolbar,
    TranslatePipe,
  ],
  templateUrl: './device-contacts.page.html',
  styleUrl: './device-contacts.page.css',
})
export class DeviceContactsComponent extends ModalScreen<DeviceContact[]> {
  readonly contacts = input.required<DeviceContact[]>();

  protected readonly typed = signal('');
  protected readonly shown = computed(() => searchDeviceContacts(this.contacts(), this.typed()));
  protected readonly checked = signal<ReadonlySet<DeviceContact>>(new Set());

  constructor() {
    super();
    addIcons({ personCircleOutline });
  }

  protected check(contact: DeviceContact, isChecked: boolean): void {
    const checked = new Set(this.checked());
    if (isChecked) checked.add(contact);
    else checked.delete(contact);
    this.checked.set(checked);
  }

  /** Those whom a search hides just now are meant, too. */
  protected async import(): Promise<void> {
    await this.close(this.contacts().filter((contact) => this.checked().has(contact)));
  }

  protected async cancel(): Promise<void> {
    await this.close();
  }
}
