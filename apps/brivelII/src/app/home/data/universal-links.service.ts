import { inject, Service } from '@angular/core';
import { OpenedLinksService } from '@app/platform/data/opened-links.service';
import { inAppPathOfLink } from '@app/platform/data/urls';
import { ModalService } from '@app/shared/modal.service';
import { delay } from 'rxjs';
import { DeepLinkService } from './deep-link.service';

/** Opens the link through which somebody has installed the app. */
@Service()
export class UniversalLinksService {
  private readonly deepLink = inject(DeepLinkService);
  private readonly links = inject(OpenedLinksService);
  private readonly modals = inject(ModalService);
  private initDone = false;

  initDynamicLinks(): void {
    if (this.initDone) return;
    this.initDone = true;
    this.links.dynamicLinks
      .pipe(delay(500))
      .subscribe((link) => void this.openInstallLink(inAppPathOfLink(link)));
  }

  private async openInstallLink(path: string | undefined): Promise<void> {
    // Close all modals first, because they would cover the page.
    if (!path || !(await this.modals.dismissAll())) return;
    await this.deepLink.openPage(path);
  }
}
