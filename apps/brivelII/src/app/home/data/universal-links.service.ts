import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { linkedPath } from '@app/platform/data/addresses';
import { OpenedLinksService } from '@app/platform/data/opened-links.service';
import { TeamDataService } from '@app/shared/data/team-data.service';
import { ModalService } from '@app/shared/modal.service';
import { delay } from 'rxjs';

/** Opens the page of a link that first had the app installed. */
@Injectable({ providedIn: 'root' })
export class UniversalLinksService {
  private readonly links = inject(OpenedLinksService);
  private readonly modals = inject(ModalService);
  private readonly router = inject(Router);
  private readonly team = inject(TeamDataService);
  private initDone = false;

  initDynamicLinks(): void {
    if (this.initDone) return;
    this.initDone = true;
    this.links.dynamicLinks.pipe(delay(500)).subscribe((link) => void this.follow(linkedPath(link)));
  }

  private async follow(path: string | undefined): Promise<void> {
    // What was left open would lie over the page.
    if (!path || !(await this.modals.leaveAll())) return;
    this.team.teamData = undefined;
    await this.router.navigateByUrl(path);
  }
}
