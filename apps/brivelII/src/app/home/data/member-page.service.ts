import { inject, Service } from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { NavController } from '@ionic/angular/nav-controller';

/** Opens a member's page. On wide screens, it appears beside the list of members. */
@Service()
export class MemberPageService {
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);

  async open(userAccountId: number): Promise<void> {
    const page = this.resolution.isMobileResolution ? 'open' : 'open-md';
    await this.navigation.navigateForward(`/app/contacts/${page}/${userAccountId}`);
  }
}
