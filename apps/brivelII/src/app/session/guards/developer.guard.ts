/*
 * Decides whether somebody may open the developer pages, and sends others to the welcome page. A
 * developer word in the address settles it at once; otherwise the remembered flag, debug mode, a
 * browser on localhost or an admin login is enough. The account service is told each result,
 * refusals included.
 */
import { inject, Service } from '@angular/core';
import {
  type ActivatedRouteSnapshot,
  type CanActivate,
  type ParamMap,
  Router,
  type UrlTree,
} from '@angular/router';
import { PlatformService } from '@app/platform/data/platform.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import { UserAccountService } from '../data/user-account.service';

@Service()
export class DeveloperGuard implements CanActivate {
  private readonly platform = inject(PlatformService);
  private readonly router = inject(Router);
  private readonly account = inject(UserAccountService);

  async canActivate({ queryParamMap }: ActivatedRouteSnapshot): Promise<boolean | UrlTree> {
    const isAllowed = await this.isAllowed(queryParamMap);
    this.account.setIsDeveloper(isAllowed);
    return isAllowed || this.router.parseUrl('/welcome');
  }

  private async isAllowed(queryParams: ParamMap): Promise<boolean> {
    const { developerWord } = Environment;
    // Without a configured word this is false, even if the address has a parameter with an empty
    // name.
    const namesDeveloperWord = !!developerWord && queryParams.has(developerWord);
    if (namesDeveloperWord) return true;

    const isKnownDeveloper = await firstValueFrom(this.account.isDeveloper);
    const isLocalBrowser = !this.platform.isNative && location.hostname === 'localhost';
    return isKnownDeveloper || this.platform.isDebug || isLocalBrowser || this.account.adminLogin;
  }
}
