/*
 * Closes with 'one' or 'many' as the answer for the page that opened it, and leaves the next step
 * to that page. Importing is a third way, offered just to people with the right for it, and
 * handled here: it closes the modal without an answer and opens the page with the fixtures of the
 * team. On a device without room for a table, a toast explains this and the choice stays open.
 */
import { Component, inject, input } from '@angular/core';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** The width that a table of fixtures needs, in pixels. */
const MIN_TABLE_WIDTH = 768;

/** Asks whether to create one match for a team, or several. */
@Component({
  selector: 'app-one-or-many',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'Vimbly.builder.components.headings.oneOrMany' | translate" />
    <div class="choices">
      <p class="soft">{{ theTeam().name }}</p>
      <ion-list>
        <ion-item button (click)="close('one')">
          <ion-icon slot="start" name="calendar-outline" />
          <ion-label>
            <h3>{{ 'events.newEvent.oneOrMany.singleFixture' | translate }}</h3>
            <p>{{ 'events.newEvent.oneOrMany.singleFixtureMsg' | translate }}</p>
          </ion-label>
        </ion-item>
        <ion-item button (click)="close('many')">
          <ion-icon slot="start" name="calendar-number-outline" />
          <ion-label>
            <h3>{{ 'events.newEvent.oneOrMany.multipleFixtures' | translate }}</h3>
            <p>{{ 'events.newEvent.oneOrMany.multipleFixturesMsg' | translate }}</p>
          </ion-label>
        </ion-item>
        @if (voucherAdmin()) {
          <ion-item button (click)="importFixtures()">
            <ion-icon slot="start" name="cloud-upload-outline" />
            <ion-label>
              <h3>{{ 'events.newEvent.oneOrMany.importFixtures' | translate }}</h3>
              <p>{{ 'events.newEvent.oneOrMany.importFixturesMsg' | translate }}</p>
            </ion-label>
          </ion-item>
        }
      </ion-list>
    </div>
  `,
  styles: `
    .choices {
      display: grid;
      gap: var(--space-3);
      padding: var(--space-2) var(--space-4) calc(var(--ion-safe-area-bottom, 0px) + var(--space-5));
    }
  `,
})
export class OneOrManyComponent extends ModalScreen<'one' | 'many'> {
  /**
   * Read once, because an app doesn't turn into a website while it runs.
   */
  private readonly isNative = inject(PlatformService).isNative;
  private readonly pageOpener = inject(GotoPageService);
  private readonly toasts = inject(ToastService);

  readonly theTeam = input.required<ContactLabel>();
  /** Whether the person may import a table of fixtures. */
  readonly voucherAdmin = input(false);

  /**
   * Leads to the import page, or tells why that isn't possible here.
   */
  protected async importFixtures(): Promise<void> {
    // Both conditions must hold: a browser window of 768 pixels is wide enough and one of 767
    // isn't, while the native app is refused at any width. The width is measured at the tap, so
    // somebody can widen the window and try again.
    const hasRoomForTable = !this.isNative && window.innerWidth >= MIN_TABLE_WIDTH;
    if (!hasRoomForTable) {
      return this.toasts.presentToast('events.newEvent.oneOrMany.onlyAvailableOnDesktop');
    }
    // Closes before the navigation, so that the modal doesn't lie over the page that opens.
    // Without an argument, the opener gets neither 'one' nor 'many' and has no reason to start a
    // new event.
    await this.close();
    const { contactLabelId } = this.theTeam();
    await this.pageOpener.open({ appPath: `/app/manage/fixtures?teamId=${contactLabelId}` });
  }
}
