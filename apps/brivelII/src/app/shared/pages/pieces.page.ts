import { Component } from '@angular/core';
import type { Person } from '../data/person';
import { IonContent } from '@ionic/angular';
import { UserImageComponent } from '../components/user-image.component';

const person = (userAccountId: number, name: string, more: Partial<Person> = {}): Person => {
  const [firstName = '', ...rest] = name.split(' ');
  return { userAccountId, firstName, lastName: rest.join(' '), ...more };
};

/** Every shared piece once, for the pictures in docs/pieces.md. Only developers' builds have this page. */
@Component({
  selector: 'app-pieces',
  imports: [IonContent, UserImageComponent],
  templateUrl: './pieces.page.html',
  styleUrl: './pieces.page.css',
})
export class PiecesPage {
  protected readonly people: Person[] = [
    person(7, 'Noor Haddad', { portraitSource: '/media/portraits/7.svg', hasProfileImage: true }),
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
}
