import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { linkedPath } from '@app/platform/data/addresses';
import { OpenedLinksService } from '@app/platform/data/opened-links.service';
import { TeamDataService } from '@app/shared/data/team-data.service';
import { delay } from 'rxjs';

/** Opens the page of a link that first had the app installed. */
@Injectable({ providedIn: 'root' })
export class UniversalLinksService {
  private readonly links = inject(OpenedLinksService);
  private readonly router = inject(Router);
  private readonly team = inject(TeamDataService);
  private initDone = false;

  initDynamicLinks(): void {
    if (this.initDone) return;
    this.initDone = true;
    this.links.dynamicLinks.pipe(delay(500)).subscribe((link) => {
      const path = linkedPath(link);
      if (!path) return;
      this.team.teamData = undefined;
      void this.router.navigateByUrl(path);
    });
  }
}
