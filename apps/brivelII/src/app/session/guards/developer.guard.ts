import { inject, Injectable } from '@angular/core';
import { type ActivatedRouteSnapshot, type CanActivate, Router, type UrlTree } from '@angular/router';
import { PlatformService } from '@app/platform/data/platform.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import { UserAccountService } from '../data/user-account.service';

@Injectable({ providedIn: 'root' })
export class DeveloperGuard implements CanActivate {
  private readonly platform = inject(PlatformService);
  private readonly router = inject(Router);
  private readonly account = inject(UserAccountService);

  async canActivate({ queryParamMap }: ActivatedRouteSnapshot): Promise<boolean | UrlTree> {
    const { developerWord } = Environment;
    const open =
      (!!developerWord && queryParamMap.has(developerWord)) ||
      (await firstValueFrom(this.account.isDeveloper)) ||
      this.platform.isDebug ||
      (!this.platform.isNative && location.hostname === 'localhost') ||
      this.account.adminLogin;
    this.account.setIsDeveloper(open);
    return open || this.router.parseUrl('/welcome');
  }
}
