import { Component, computed, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

export type AdminOption =
  'editContact' | 'makeAdmin' | 'revokeAdmin' | 'assume' | 'active' | 'emailPrefs' | 'regForm';

const optionIcons: Record<AdminOption, string> = {
  editContact: 'pencil-outline',
  makeAdmin: 'ribbon-outline',
  revokeAdmin: 'ribbon-outline',
  assume: 'phone-portrait-outline',
  active: 'sunny-outline',
  emailPrefs: 'mail-outline',
  regForm: 'document-text-outline',
};

/** The folder of the test instance, which is a part of each address there. */
const TEST_INSTANCE_FOLDER = 'dedOrUD';

/** The menu for administrators on a member's page. The page itself carries out the chosen option. */
@Component({
  selector: 'app-contact-admin-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      @for (option of options(); track option) {
        <ion-item button [detail]="false" (click)="go.emit(option)">
          <ion-icon slot="start" [name]="optionIcons[option]" aria-hidden="true" />
          <ion-label>{{ 'contactDetail.options.' + option | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class ContactAdminOptionsComponent {
  /** True if the member is an administrator of the club. */
  readonly isAdmin = input(false);
  /** True if the reader can make other members administrators. */
  readonly canAppointAdmins = input(true);
  /** Offers to send the registration form to the member. */
  readonly showRegForm = input(false);
  /** Offers to make an inactive member active again. */
  readonly showMakeActive = input(false);
  readonly go = output<AdminOption>();

  /** Whether the reader can open the app as this member. The test instance doesn't offer this. */
  private readonly showAssume = !location.href.includes(TEST_INSTANCE_FOLDER);
  protected readonly optionIcons = optionIcons;
  protected readonly options = computed(() => {
    const options: AdminOption[] = ['editContact'];
    if (this.canAppointAdmins()) {
      options.push(this.isAdmin() ? 'revokeAdmin' : 'makeAdmin');
    }
    if (this.showAssume) {
      options.push('assume');
    }
    if (this.showMakeActive()) {
      options.push('active');
    }
    options.push('emailPrefs');
    if (this.showRegForm()) {
      options.push('regForm');
    }
    return options;
  });
}
