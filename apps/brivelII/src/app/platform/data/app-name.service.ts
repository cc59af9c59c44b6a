import { Injectable } from '@angular/core';
import { AppNameConfig } from '@common/environment';

@Injectable({ providedIn: 'root' })
export class AppNameService {
  isBrivel(): boolean {
    return AppNameConfig.appName === 'brivel';
  }

  isVimbly(): boolean {
    return AppNameConfig.appName === 'vimbly';
  }

  getAppName(): string {
    return AppNameConfig.appName;
  }
}
