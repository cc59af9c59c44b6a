/*
 * Lists what a search can find in the settings area, as plain data without any logic. Each entry
 * joins a name and an icon with the English and Spanish phrases that people might type for it. The
 * entries marked `isHelp` describe a problem or a wish in people's own words and have no `title`,
 * while the others name a screen or section and carry a translation key. Most entries open the
 * settings page, one of them at a section given in the query. The entries for dark mode and large
 * text have no `opens`, so they lead to no page by themselves.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * In `words`, commas separate the phrases and line breaks mean nothing: "phone keeps ringing" runs
 * over two lines, so a phrase may contain a line break and indentation. Keep the comma at the end
 * of a line when adding another line after it, or two phrases become one. Put a phrase where its
 * meaning belongs, even if the wording is close: "no more emails" is a wish and stands in
 * `emailPreferences`, but "no emails" is a complaint and stands in `nothingArrives`. `needs` names
 * a condition for an entry, here `isTeamManager`. `satisfies` checks every entry against
 * `SearchEntry` but keeps the more exact inferred type for importers.
 */
export default [
  {
    name: 'settings',
    title: 'search.settings',
    icon: 'settings-outline',
    opens: { appPath: '/app/settings' },
    words: `
      preferences, options, configuration, setup, my settings, app settings,
      preferencias, opciones, configuración, mis ajustes
    `,
  },
  {
    name: 'fewerNotifications',
    icon: 'notifications-off-outline',
    opens: { appPath: '/app/settings' },
    isHelp: true,
    words: `
      no more notifications,
      disable alerts,
      demasiados mensajes por la noche,
      less messages please,
      no me molestes, me pita el móvil todo el rato,
      phone buzzing all day,
      silence the app, vibration, red number, badge on the icon, pop-ups, at work,
      vibración, número rojo, en el trabajo,
      stop reminders, why do I get so many messages, notifications only for my team, phone keeps
      ringing,
      por qué me llegan tantos avisos, no quiero recordatorios,
      too many notifications, turn off notifications, none at night, stop push messages, do not disturb,
      silence, only matches, quiet, no notifications arrive, notifications, push off, mute at night,
      mute everything, stop alerts, sleep, phone rings at night, turn off sound,
      only important notifications, reduce notifications,
      demasiados avisos, quitar notificaciones, nada por la noche, no molestar, silencio, solo partidos,
      no me llegan los avisos, silenciar por la noche, apagar avisos, suena de noche, solo lo importante
    `,
  },
  {
    name: 'teamNotifications',
    title: 'settings.teamNotifications',
    icon: 'notifications-outline',
    opens: { appPath: '/app/settings?section=Notifications' },
    needs: ['isTeamManager'],
    words: `
      notifications as a coach, notifications of one team, every reply,
      avisos como entrenador, avisos de un equipo
    `,
  },
  {
    name: 'emailPreferences',
    icon: 'mail-outline',
    opens: { appPath: '/app/settings' },
    isHelp: true,
    words: `
      spam from the club,
      stop sending me mail,
      advertising, ads, marketing,
      publicidad, promociones,
      unsubscribe, no more emails, too many emails, too much mail, spam, newsletter, stay a member but no emails,
      cancel emails, no mail, mailing list, email settings, stop newsletter, opt out,
      darse de baja de los correos, no más correos, demasiados correos, boletín, cancelar suscripción,
      no más mails, lista de correo, quitar boletín
    `,
  },
  {
    name: 'nothingArrives',
    icon: 'mail-open-outline',
    opens: { appPath: '/app/settings' },
    isHelp: true,
    words: `
      didn’t get the schedule,
      not receiving anything,
      no me llegó el aviso,
      messages come late,
      no me he enterado, no one told me practice was cancelled, no me avisaron,
      why didn’t I know, missed the message about practice, I don’t get notifications, never got the
      email, didn’t get the message,
      no me avisan,
      late notification, found out too late, nobody told us, coach changed and nobody told us, other
      parents knew,
      me enteré tarde, nadie nos avisó, los otros padres lo sabían,
      nothing arrives from the app, I get no messages from the club,
      no me llega nada, no me llegan los mensajes,
      no sound, I don’t hear the notifications, phone doesn’t ring, can’t find the email, my wife
      doesn’t get the messages, not getting messages,
      no oigo los avisos, no suena, no encuentro el correo, mi marido no recibe los mensajes,
      didn’t get the email, emails don’t arrive, no emails, I get no notifications, notifications don’t
      work, not notified, nobody told me, spam folder, missed a message,
      no me llegan los correos, no recibo correos, no me llegó el correo, no me llegan los avisos, no
      recibo notificaciones, nadie me avisó, carpeta de spam
    `,
  },
  {
    name: 'leaveClub',
    icon: 'exit-outline',
    opens: { appPath: '/app/settings' },
    isHelp: true,
    words: `
      don’t want to be in the club anymore,
      quitarme de la app, me doy de baja, nos mudamos y dejamos el club,
      leave and join another club,
      cancelar mi suscripción,
      don’t want to be a member any more,
      no quiero seguir siendo socio,
      too old, retire, emigrate, died, cancel everything, stop
      paying,
      me jubilo, no tengo tiempo, cancelarlo todo, dejar de pagar,
      leave without my parents knowing,
      moving to another city, we are moving away, not playing next season, stop at the end of the year,
      nos vamos a otra ciudad, el año que viene no sigo, dejarlo a final de temporada,
      desapuntarme,
      quit the club, cancel my membership, resign, delete my account, end my membership, remove me,
      come back later, stop being a member, delete my data, unsubscribe from the club, end membership,
      unregister, deregister, exit club, cancel account, terminate, cancellation, stop my membership,
      goodbye, leave at the end of the season,
      darme de baja, dejar de ser socio, cancelar mi cuota, borrar mi cuenta, eliminar mis datos,
      salir del club, terminar, cancelar cuenta, baja del club, me voy del club, dejo el club
    `,
  },
  {
    name: 'darkMode',
    icon: 'brush-outline',
    isHelp: true,
    words: `
      dark mode, night mode, dark theme, black background, too bright,
      modo oscuro, modo noche, tema oscuro, fondo negro, demasiado brillante
    `,
  },
  {
    name: 'largeText',
    icon: 'text-outline',
    isHelp: true,
    words: `
      I can’t see the letters,
      hard to read, muy pequeño,
      tiny, letters are tiny, blurry, blind, contrast, magnifier, read aloud, voice over,
      borroso, ciego, contraste, lupa, leer en voz alta,
      make the text bigger, can’t read this, letters too small,
      font size, bigger letters, poor eyesight, can’t read it, too small, accessibility, zoom,
      can’t see well, bigger font, large print, glasses, eyes,
      tamaño de letra, letra grande, no veo bien, demasiado pequeño, accesibilidad, ampliar, gafas,
      no leo bien, aumentar letra
    `,
  },
] satisfies SearchEntry[];
