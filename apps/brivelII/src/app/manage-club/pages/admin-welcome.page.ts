/*
 * Shows a new administrator the groups of tools that the opener passes in, each with its icon. The
 * road map opens as a further modal and leaves this one open, while the other two actions close it
 * and hand their choice back to the opener.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { ToolGroup } from '@app/home/data/club-tools';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { roadMap } from '@app/settings/settings.screens';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * The order here is the order on the page: groups given as people, setup still appear as setup,
 * people. A group without a row here isn't shown.
 */
const toolGroupIcons = [
  ['setup', 'shield-outline'],
  ['people', 'people-outline'],
  ['finances', 'wallet-outline'],
  ['communications', 'megaphone-outline'],
] as const;

/** Introduces a new administrator to the groups of tools, and says where to get help. */
@Component({
  selector: 'app-brivel2-welcome',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './admin-welcome.page.html',
  styleUrl: './admin-welcome.page.css',
})
export class Brivel2WelcomeComponent extends ModalScreen<'chat' | 'start'> {
  private readonly modals = inject(ModalService);

  /** The groups in which the person has a tool. */
  readonly groups = input.required<readonly ToolGroup[]>();

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /**
   * With requireSync, currentClub must emit as soon as it is subscribed to. Otherwise creating the
   * component throws an error.
   */
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly toolGroupIcons = computed(() =>
    toolGroupIcons.filter(([group]) => this.groups().includes(group)),
  );

  protected async roadmap(): Promise<void> {
    await this.modals.open(roadMap, { fromAction: undefined }, { cssClass: 'modal-height560' });
  }

  /**
   * Only reports the choice. The chat itself isn't opened here.
   */
  protected async chat(): Promise<void> {
    await this.close('chat');
  }

  protected async start(): Promise<void> {
    await this.close('start');
  }
}
