import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { NavController } from '@ionic/angular/nav-controller';
import { hasPage } from './tabs';

/** Opens a member's page: beside the list of members on a wide window. */
@Injectable({ providedIn: 'root' })
export class MemberPageService {
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly routes = inject(Router).config;

  get canOpen(): boolean {
    return hasPage(this.path(0), this.routes);
  }

  async open(userAccountId: number): Promise<void> {
    await this.navigation.navigateForward(
      this.canOpen ? `/app/${this.path(userAccountId)}` : '/app/contacts',
    );
  }

  private path(userAccountId: number): string {
    return `contacts/${this.resolution.isMobileResolution ? 'open' : 'open-md'}/${userAccountId}`;
  }
}
