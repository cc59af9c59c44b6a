import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, ElementRef, input, signal, viewChild } from '@angular/core';
import type { Contact } from '@common/wire/contacts';
import type { SearchbarCustomEvent } from '@ionic/angular';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonSearchbar } from '@ionic/angular/ion-searchbar';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { addCircleOutline, close } from 'ionicons/icons';
import { ModalScreen } from '../modal.service';
import { UserImageComponent } from './user-image.component';

/** Finds one member. Closes with the member, with "none" for no author, or with nothing. */
@Component({
  selector: 'app-select-contact-modal',
  imports: [
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    IonButton,
    IonButtons,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonSearchbar,
    IonTitle,
    IonToolbar,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './select-contact-modal.component.html',
  styleUrl: './select-contact-modal.component.css',
})
export class SelectContactModalComponent extends ModalScreen<Contact | 'none'> {
  readonly members = input.required<Contact[]>();
  /** "Author" also offers to name nobody. */
  readonly title = input<string>();
  readonly userCollection = input('contacts');

  private readonly search = viewChild.required('search', { read: ElementRef<HTMLElement> });
  private readonly typed = signal('');

  protected readonly shown = signal(false);
  protected readonly filteredContactList = computed(() => {
    const text = this.typed().toLowerCase();
    return this.members().filter(({ firstName, lastName }) =>
      `${firstName} ${lastName}`.toLowerCase().includes(text),
    );
  });

  constructor() {
    super();
    addIcons({ addCircleOutline, close });
  }

  protected showOptions(): void {
    this.typed.set('');
    this.shown.update((shown) => !shown);
  }

  protected searchContact({ detail }: SearchbarCustomEvent): void {
    this.typed.set(detail.value ?? '');
    this.shown.set(true);
  }

  protected hideDropdown({ target }: Event): void {
    if (!this.search().nativeElement.contains(target as Node)) this.shown.set(false);
  }

  protected select(member: Contact): void {
    void this.close(member);
  }

  protected selectNone(): void {
    void this.close('none');
  }
}
