import { Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { CurrentUser } from '@common/wire/session';
import { IonBadge } from '@ionic/angular/ion-badge';
import { IonButton } from '@ionic/angular/ion-button';
import { IonIcon } from '@ionic/angular/ion-icon';
import { MenuController } from '@ionic/angular/menu-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { menu } from 'ionicons/icons';
import { BadgesService } from '../data/badges.service';
import { UserImageComponent } from './user-image.component';

/** The person's portrait: the way into the side menu. Its badge counts what the person owes. */
@Component({
  selector: 'app-profile-menu-button',
  imports: [IonBadge, IonButton, IonIcon, TranslatePipe, UserImageComponent],
  templateUrl: './profile-menu-button.component.html',
  styleUrl: './profile-menu-button.component.css',
})
export class ProfileMenuButtonComponent {
  private readonly menu = inject(MenuController);

  readonly currentUser = input.required<CurrentUser>();

  protected readonly paymentsDueCount = toSignal(inject(BadgesService).count('profile'), { initialValue: 0 });

  constructor() {
    addIcons({ menu });
  }

  protected async toggleMenu(): Promise<void> {
    if (!(await this.menu.isEnabled('m1'))) await this.menu.enable(true, 'm1');
    await this.menu.toggle('m1');
  }
}
