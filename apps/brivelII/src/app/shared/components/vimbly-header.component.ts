import { Component, computed, inject, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalController } from '@ionic/angular/modal-controller';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import type { BehaviorSubject } from 'rxjs';

const titleLogos: Record<string, { file: string; name: string }> = {
  BrivelRewards: { file: 'brivel-rewards.svg', name: 'Brivel Rewards' },
  BrivelFundraising: { file: 'brivel-fundraising.svg', name: 'Brivel Fundraising' },
  Vimbly: { file: 'VimblyLogoSm.png', name: 'Vimbly' },
};

/** The header of a modal, with its title and a button to close the modal. Child elements appear before this button. */
@Component({
  selector: 'app-vimbly-header',
  imports: [ionic, TranslatePipe],
  templateUrl: './vimbly-header.component.html',
  styleUrl: './vimbly-header.component.css',
})
export class VimblyHeaderComponent {
  private readonly modalController = inject(ModalController);
  private readonly popovers = inject(PopoverController);

  /**
   * The last part of the heading's translation key, or the name of a logo. A child element with the attribute `content`
   * replaces the heading.
   */
  readonly titleString = input<string>();
  /** A title that needs no translation. */
  readonly otherTitle = input<string>();
  readonly hasDone = input(false);
  readonly noClose = input(false);
  readonly swipeClose = input(true);
  /** Contains the name of the section that is open on a wide screen. The "Done" button closes this section. */
  readonly desktopSection = input<BehaviorSubject<string>>();
  readonly unsavedChanges = input(false);
  /** Emits if people want to close the modal but have unsaved changes. The parent component has to ask them first. */
  readonly checkForClose = output<true>();

  protected readonly logo = computed(() => titleLogos[this.titleString() ?? '']);

  protected async done(): Promise<void> {
    const section = this.desktopSection();
    if (section?.value) {
      section.next('');
    } else {
      await this.dismissTopOverlay();
    }
  }

  protected async close(): Promise<void> {
    if (this.unsavedChanges()) {
      this.checkForClose.emit(true);
      return;
    }
    // Close the modal in the same way as a tap beside it. So the screen can first ask about unsaved changes.
    await this.dismissTopOverlay('backdrop');
  }

  protected async toggleHeight(): Promise<void> {
    const modal = await this.modalController.getTop();
    modal?.classList.toggle('fullHeight');
  }

  /** Closes the modal that is on top of all others. If there is none, it closes the popover on top. */
  private async dismissTopOverlay(role?: string): Promise<void> {
    const modal = await this.modalController.getTop();
    const overlay = modal ?? (await this.popovers.getTop());
    await overlay?.dismiss(undefined, role);
  }
}
