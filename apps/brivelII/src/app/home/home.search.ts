/*
 * Supplies the search entries of the home area as plain data: the words that people may type, and
 * what happens when they choose an entry. An entry leads to an address through `appPath`, names a
 * function through `funcName`, or does its work itself in `runs`. Conditions sit next to the entry
 * they limit, either as names of rights in `needs` or as a function in `isAvailable`. Several
 * entries may share a destination: `deleteClub`, `appPrice` and `support` differ in their words
 * and settings, but they name the same function, `support`.
 */
import type { SearchEntry } from '@app/area-search';
import { LanguageService } from '@app/platform/data/language.service';

/**
 * In `words`, commas separate the phrases and line breaks don't: a long phrase such as "stay in
 * the club next season" continues on the next line. The text therefore contains line breaks and
 * indentation that don't belong to a phrase. English and Spanish stand in the same text, so a new
 * phrase needs a comma before it but no mark for its language. `satisfies` at the end checks the
 * entries against `SearchEntry` and still keeps their exact types for code that imports the list.
 */
export default [
  {
    name: 'home',
    title: 'tabs.home',
    icon: 'home-outline',
    opens: { appPath: '/app/dashboard' },
    words: `
      I’m lost in the app,
      me he perdido en la aplicación,
      go back to the start, main page, start again, volver al principio, página principal,
      dashboard, start page, news, newsfeed, what’s new,
      inicio, portada, noticias, novedades
    `,
  },
  {
    name: 'nextSeason',
    icon: 'refresh-circle-outline',
    opens: { appPath: '/app/dashboard' },
    // This condition is the absence of a right, while the `needs` lists of other entries name
    // rights, so it takes a function. With `clubAdmin` true it returns false. A manager without
    // `clubAdmin` gets true, just like an ordinary member.
    isAvailable: ({ rights }) => !rights.clubAdmin,
    isHelp: true,
    words: `
      are we staying next year, spring registration,
      when can we register again,
      cuándo se renueva,
      is my spot saved for next season,
      re-register, re-enrol, returning player, keep the place, same team again,
      reinscripción, guardar la plaza, mismo equipo,
      register for next season, sign up again, play again next year, renew for next season, stay in the
      club next season, registration for the new season, which team next season,
      apuntarse a la próxima temporada, inscripción para el año que viene, renovar para la nueva
      temporada, seguir el año que viene, a qué equipo irá la próxima temporada
    `,
  },
  {
    name: 'switchClub',
    title: 'search.changeClub',
    icon: 'swap-horizontal-outline',
    opens: { funcName: 'switchClub' },
    words: `
      I coach in another club, see the events of both clubs, calendar of my other club, two clubs on the same day,
      ver los eventos de los dos clubs, calendario de mi otro club,
      estoy en dos clubs,
      other club, second club, my clubs, change between clubs, two clubs,
      cambiar de club, otro club, mis clubes
    `,
  },
  {
    name: 'createClub',
    icon: 'add-circle-outline',
    opens: { appPath: '/welcome/create' },
    isHelp: true,
    words: `
      found a club, register the club, fundar un club,
      new club, start my own club, set up a club, found a club, found a new association, our own club,
      crear un club, fundar un club, club nuevo, montar un club, abrir un club
    `,
  },
  {
    name: 'firstSteps',
    icon: 'checkbox-outline',
    opens: { appPath: '/app/manage' },
    needs: ['canSetUpClub'],
    isHelp: true,
    words: `
      first steps, how do I start, what do I do first, where do I begin, getting started, set up the club,
      new to this, checklist for a new club, how does it work,
      primeros pasos, cómo empiezo, por dónde empiezo, qué hago primero, configurar el club, cómo funciona,
      just made a club, what now, set everything up, help me set up, y ahora qué, acabo de crear el club,
      configurar todo,
      help, start, setup, what happens next, inicio, empezar, configurar
    `,
  },
  {
    name: 'deleteClub',
    icon: 'trash-outline',
    opens: { funcName: 'support' },
    needs: ['clubAdmin'],
    isHelp: true,
    words: `
      cancel our subscription, cancelar nuestra suscripción,
      cancel our subscription to the app, end the contract for the app, cancelar la suscripción del club,
      delete the club, close the club, remove the whole club, created the club by mistake, test club,
      club created twice, dissolve the club, cancel our club’s account, try it out first,
      borrar el club, cerrar el club, eliminar el club entero, club creado por error, club de prueba,
      disolver el club,
      two clubs with the same name, club has closed, stop using the app, dejar de usar la app,
      el club ha cerrado,
      delete club
    `,
  },
  {
    name: 'appPrice',
    icon: 'pricetag-outline',
    opens: { funcName: 'support' },
    isHelp: true,
    words: `
      what does the app cost, how much is the app, is it free, is the app free, does it cost anything,
      price of the app, licence for the club, our contract with you,
      cuánto cuesta la app, es gratis, es gratis la app, hay que pagar por la app, precio de la app,
      do we pay for the app, monthly cost of the app, free trial, qué cuesta usar esto, prueba gratuita,
      invoice from brivel, tarifas de la app
    `,
  },
  {
    name: 'support',
    title: 'adminMenu.supportChat',
    icon: 'headset-outline',
    opens: { funcName: 'support' },
    words: `
      what do I have to do now,
      qué tengo que hacer ahora, qué hago,
      contact support, customer service, helpdesk, the app doesn’t work, report a bug, error in the app,
      the app crashes, suggest a feature, broken link, talk to a human,
      contactar con soporte, atención al cliente, la app no funciona, error en la app, la app se cierra,
      sugerir una mejora, hablar con una persona,
      support, help, bug, error, not working, broken, soporte, ayuda, no funciona, fallo,
      app hangs, call brivel, complaint about the app, la app se cuelga, queja de la app
    `,
  },
  {
    name: 'achievements',
    title: 'achievements.title',
    icon: 'trophy-outline',
    opens: { funcName: 'achievements' },
    needs: ['isManager'],
    words: `
      badges, medals, progress,
      insignias, logros
    `,
  },
  {
    name: 'logOut',
    title: 'sideMenu.logout',
    icon: 'log-out-outline',
    opens: { funcName: 'logout' },
    words: `
      leave this device,
      log out, log off, sign out, exit, leave a shared computer, exit the app, end my session,
      leave the app,
      cerrar sesión, desconectar, salir de la cuenta, salir de la aplicación, salir
    `,
  },
  {
    name: 'changeLanguage',
    icon: 'language-outline',
    // The entry is a plain object and not a class with injected fields, so it gets the service
    // through `app` when it runs. Importing this list therefore creates no service. The function
    // returns a promise that settles only after `choose` has finished, and a failure of `choose`
    // reaches the caller through it.
    runs: async (app) => {
      const language = app.get(LanguageService);
      // Switches between two languages without asking. The current language is read before
      // `choose` starts: `en` gives `es`, and `es` gives `en`. A value other than `en` also leads
      // to `en`, so a third language would need more than this one condition.
      await language.choose(language.current() === 'en' ? 'es' : 'en');
    },
    words: `
      language, spanish, english, translate, change language,
      idioma, español, castellano, inglés, traducir, cambiar idioma,
      app in german, french, portuguese, catalan, other languages, alemán, francés, catalán, otros idiomas
    `,
  },
  {
    name: 'installApp',
    icon: 'download-outline',
    isHelp: true,
    words: `
      put it on my phone,
      bajarme la app,
      no encuentro la app,
      update the app, new version, app store link, android, iphone, ipad, widget,
      actualizar la app, nueva versión, android,
      install the app, download the app, app store, play store, put the app on my phone, app on my home
      screen, shortcut, icon on my phone, how do I get the app,
      instalar la aplicación, instalar la app, descargar la app, poner la app en el móvil, icono en la
      pantalla, acceso directo, pantalla de inicio
    `,
  },
] satisfies SearchEntry[];
