import { Component, computed, inject, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalController } from '@ionic/angular/modal-controller';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import type { BehaviorSubject } from 'rxjs';

const logos: Record<string, { file: string; name: string }> = {
  BrivelRewards: { file: 'brivel-rewards.svg', name: 'Brivel Rewards' },
  BrivelFundraising: { file: 'brivel-fundraising.svg', name: 'Brivel Fundraising' },
  Vimbly: { file: 'VimblyLogoSm.png', name: 'Vimbly' },
};

/** The top of a modal: what it is, and the way out. What stands inside comes before its buttons. */
@Component({
  selector: 'app-vimbly-header',
  imports: [ionic, TranslatePipe],
  templateUrl: './vimbly-header.component.html',
  styleUrl: './vimbly-header.component.css',
})
export class VimblyHeaderComponent {
  private readonly modalController = inject(ModalController);
  private readonly popovers = inject(PopoverController);

  /** One of the section's own headings, or the name of a logo. An element marked `content` takes its place. */
  readonly titleString = input<string>();
  /** Any other title. */
  readonly otherTitle = input<string>();
  readonly hasDone = input(false);
  readonly noClose = input(false);
  readonly swipeClose = input(true);
  /** On a desktop: the section that is open, which "done" closes. */
  readonly desktopSection = input<BehaviorSubject<string>>();
  readonly unsavedChanges = input(false);
  /** The person wants to leave, but there are unsaved changes: ask, and close then. */
  readonly checkForClose = output<true>();

  protected readonly logo = computed(() => logos[this.titleString() ?? '']);

  protected async done(): Promise<void> {
    const section = this.desktopSection();
    if (section?.value) {
      section.next('');
    } else {
      await this.dismissTop();
    }
  }

  protected async close(): Promise<void> {
    if (this.unsavedChanges()) {
      this.checkForClose.emit(true);
    }
    // As a tap beside it: then the screen is asked.
    else {
      await this.dismissTop('backdrop');
    }
  }

  protected async toggleHeight(): Promise<void> {
    (await this.modalController.getTop())?.classList.toggle('fullHeight');
  }

  private async dismissTop(role?: string): Promise<void> {
    const top = (await this.modalController.getTop()) ?? (await this.popovers.getTop());
    await top?.dismiss(undefined, role);
  }
}
