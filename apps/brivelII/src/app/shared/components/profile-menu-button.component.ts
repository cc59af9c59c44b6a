/*
 * Supplies a template with two things: a badge count that stays up to date as a signal, and a
 * handler that toggles the side menu through Ionic's menu controller.
 */
import { Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { CurrentUser } from '@common/wire/session';
import { MenuController } from '@ionic/angular/menu-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { BadgesService } from '../data/badges.service';
import { UserImageComponent } from './user-image.component';

const SIDE_MENU_ID = 'm1';

/** A button with the signed-in person's photo. It opens the side menu. A badge shows how many payments are due. */
@Component({
  selector: 'app-profile-menu-button',
  imports: [ionic, TranslatePipe, UserImageComponent],
  templateUrl: './profile-menu-button.component.html',
  styleUrl: './profile-menu-button.component.css',
})
export class ProfileMenuButtonComponent {
  private readonly menu = inject(MenuController);

  readonly currentUser = input.required<CurrentUser>();

  /**
   * `toSignal` subscribes at once and unsubscribes when the component is destroyed. The initial 0
   * keeps the type a plain number until the first count arrives.
   */
  protected readonly paymentsDueCount = toSignal(inject(BadgesService).newItemCount('profile'), {
    initialValue: 0,
  });

  protected async toggleMenu(): Promise<void> {
    const isEnabled = await this.menu.isEnabled(SIDE_MENU_ID);
    // Ionic doesn't open a disabled menu, so enabling has to finish before the toggle below.
    if (!isEnabled) {
      await this.menu.enable(true, SIDE_MENU_ID);
    }
    await this.menu.toggle(SIDE_MENU_ID);
  }
}
