import { Component, inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import type { Contact } from '@common/wire/contacts';
import { IonButton, IonContent, IonHeader } from '@ionic/angular';
import { StandardHeaderComponent } from '../components/standard-header.component';
import { UserImageComponent } from '../components/user-image.component';
import { VimblyHeaderComponent } from '../components/vimbly-header.component';
import type { Person } from '../data/person';
import { ProgressService } from '../data/progress.service';
import { ModalService, panel } from '../modal.service';
import { iframeModal, imagePreview, selectContact } from '../shared.screens';

const person = (userAccountId: number, name: string, more: Partial<Person> = {}): Person => {
  const [firstName = '', ...rest] = name.split(' ');
  return { userAccountId, firstName, lastName: rest.join(' '), ...more };
};

/** Every shared piece once, for the pictures in docs/pieces.md. Only developers' builds have this page. */
@Component({
  selector: 'app-pieces',
  imports: [
    IonButton,
    IonContent,
    IonHeader,
    StandardHeaderComponent,
    UserImageComponent,
    VimblyHeaderComponent,
  ],
  templateUrl: './pieces.page.html',
  styleUrl: './pieces.page.css',
})
export class PiecesPage {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly progress = inject(ProgressService);
  private readonly toast = inject(ToastService);

  protected readonly people: Person[] = [
    person(7, 'Noor Haddad', { portraitSource: '/media/portraits/1.svg', hasProfileImage: true }),
    person(12, 'Jó Baptista'),
    person(13, 'Íñigo Etxeberria'),
    person(14, 'Mateusz Łuczak'),
    person(15, 'Oluwaseun Adébáyò-Fairweather'),
    person(16, 'Li'),
    person(18, 'Wren Ito'),
    person(21, 'Bo Svensson'),
    person(24, 'Ann Lee'),
  ];
  protected readonly payers: Person[] = [
    { hasMembership: true, productIds: [5] },
    { hasMembership: true, overdue: true },
    { hasMembership: false },
    { hasMembership: false, notRequired: true },
  ].map((checkedMembership, at) => ({ ...(this.people[at] as Person), checkedMembership }));

  /** By the text of its button. */
  protected readonly opens: Record<string, () => unknown> = {
    presentToast: () => this.toast.presentToast('Jó <Baptista> is in the team', 'Saved'),
    presentToastWithOptions: () => this.toast.presentToastWithOptions('The fee of Íñigo is paid'),
    confirm: () =>
      this.alerts.confirm('Leave the team?', markup`<strong>${'Jó & co'}</strong> will be told.`),
    selectContact: () =>
      this.modals.open(selectContact, { members: this.people as Contact[], title: 'Author' }),
    'selectContact as panel': () =>
      this.modals.open(selectContact, { members: this.people as Contact[] }, panel),
    iframeModal: () => this.modals.open(iframeModal, { title: 'Terms', url: '/media/crests/saltmarsh.svg' }),
    imagePreview: () =>
      this.modals.open(
        imagePreview,
        { imageSource: '/media/portraits/1.svg', description: 'Noor' },
        { cssClass: 'image-preview-modal' },
      ),
    progress: () =>
      this.progress.each('Inviting members', this.people, () => new Promise((done) => setTimeout(done, 700))),
    Español: () => this.language.choose(this.language.current() === 'en' ? 'es' : 'en'),
  };
  protected readonly names = Object.keys(this.opens);
}
