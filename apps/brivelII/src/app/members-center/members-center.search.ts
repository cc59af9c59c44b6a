/*
 * Lists what people can look for around the table of all members, as plain data for the search.
 * Each entry pairs its search phrases, in English and Spanish, with one destination: either a
 * `tool`, or a page named in `opens`. Entries with a `title` stand for a place in the app, while
 * those with `isHelp` stand for a task and have no title here. Access is described next to the
 * phrases, through `needs`, `askInstead` and, for one entry, a function. Nothing here runs a
 * search or checks a right, so the code that imports the list has to read these fields.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * Commas separate the phrases in `words`. Line breaks and indentation are part of these strings
 * and can fall inside a phrase, as in "emergency contacts of my team", so a line isn't a unit. A
 * new phrase needs a comma before it, or it runs into the previous one. The same phrase may stand
 * in several entries: "accept new members" belongs to both `membersCenter` and `waitingRoom`. Each
 * entry that uses `opens` also has `needs`, whereas `season` is the only one that combines `needs`
 * with a `tool`. `satisfies` checks the entries against `SearchEntry` but keeps their narrower
 * literal types for importers.
 */
export default [
  {
    name: 'membersCenter',
    title: 'clubTools.tools.membersCenter',
    text: 'clubTools.about.membersCenter',
    icon: 'people-outline',
    tool: 'membersCenter',
    words: `
      all members, list of people, who has joined, who hasn’t joined yet, age groups,
      members without a guardian, search members by age, member database, who signed up, new members,
      filter members, find adults, members over 18, member table, who is new, inactive members,
      applicants, let people in, accept new members,
      todos los miembros, quién se ha apuntado, lista de personas, buscar por edad,
      base de datos de socios, filtrar miembros, mayores de 18, quién es nuevo, solicitudes,
      aceptar a los nuevos
    `,
  },
  {
    name: 'filterMembers',
    icon: 'search-outline',
    tool: 'membersCenter',
    isHelp: true,
    words: `
      members by age, all kids under 12, everybody over 60, how many members do we have, number of members,
      list of children, who lives in one town, who hasn’t used the app, filter the list, age groups,
      who never signed up,
      miembros por edad, todos los menores de 12 años, cuántos socios somos, cuántos miembros tenemos,
      número de socios, filtrar la lista, quién no ha entrado en la app
    `,
  },
  {
    name: 'importMembers',
    icon: 'cloud-upload-outline',
    tool: 'membersCenter',
    isHelp: true,
    askInstead: 'administrator',
    words: `
      upload members, excel list of members, csv, bring in 25 members, add many members at once,
      import contacts, add a list of people, member spreadsheet, transfer members from another system,
      many members,
      subir miembros, lista de excel, añadir muchos miembros, importar socios, lista de personas,
      pasar los socios de otro programa
    `,
  },
  {
    name: 'downloadMembers',
    icon: 'download-outline',
    tool: 'membersCenter',
    isHelp: true,
    askInstead: 'administrator',
    words: `
      roster, print the roster, birthdays this month, birthdays, cumpleaños del mes,
      spreadsheet of members, export members, spreadsheet of members, members by team with ages, excel,
      print the list, member list for the committee, print members, list for committee, excel with ages,
      list of players, members report, member list, save the list, birthday list, list of birthdays,
      lista de cumpleaños,
      exportar miembros, excel de socios, lista de socios para la directiva, imprimir la lista,
      listado de jugadores, imprimir socios, listado por equipo, informe de miembros,
      address labels, addresses for letters, letters by post, members without email, member since, anniversaries, members for 25 years,
      numbers for the federation, report for the association, birthdays this month,
      etiquetas, cartas por correo postal, socio desde, aniversarios, antigüedad, datos para la federación, cumpleaños de este mes
    `,
  },
  {
    name: 'linkFamily',
    icon: 'people-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['canManageMembers'],
    isHelp: true,
    words: `
      child without an email, member without an email, niño sin correo,
      link a child to a parent, connect a child with a parent, add a guardian to a child, child without a guardian,
      siblings with the same email address, family shares an email address, member has no email,
      vincular a un hijo con su madre, añadir un tutor a un niño, niño sin tutor, hermanos con el mismo correo,
      la familia comparte el correo, miembro sin correo electrónico
    `,
  },
  {
    name: 'familyLinks',
    icon: 'people-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['canManageMembers'],
    isHelp: true,
    words: `
      remove a parent, remove guardian, take away a guardian’s access, unlink a child, family links,
      parents have separated, wrong guardian, change the guardian,
      quitar un tutor, quitar a un padre, quitar a una madre, padres separados, tutor equivocado,
      cambiar el tutor
    `,
  },
  {
    name: 'medicalList',
    icon: 'medkit-outline',
    tool: 'membersCenter',
    isHelp: true,
    words: `
      who has allergies, asthma, medical conditions, health, illnesses of members, medical info,
      health problems, who is allergic, nut allergy, injury of a player, remember an injury,
      knee injury, player has an injury,
      quién tiene alergias, asma, enfermedades, salud, información médica, problemas de salud,
      quién es alérgico, jugador lesionado
    `,
  },
  {
    name: 'firstAiders',
    icon: 'bandage-outline',
    tool: 'membersCenter',
    isHelp: true,
    askInstead: 'administrator',
    words: `
      first aider, first aiders, who knows first aid, first aid certificate,
      primeros auxilios, socorrista, quién sabe primeros auxilios
    `,
  },
  {
    name: 'shirtNumbers',
    icon: 'shirt-outline',
    tool: 'membersCenter',
    isHelp: true,
    askInstead: 'administrator',
    words: `
      shirt numbers, shirt number of a player, squad numbers, number on the shirt,
      dorsales, dorsal, número de la camiseta
    `,
  },
  {
    name: 'playerInjury',
    icon: 'bandage-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      injury, note an injury, remember an injury, injured player, player is injured, hurt player,
      lesión, apuntar una lesión, recordar una lesión, jugador lesionado
    `,
  },
  {
    name: 'playerMedical',
    icon: 'medkit-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['isTeamManager'],
    // This narrows the entry further than `needs` can, because it excludes people by a right that
    // they have. For a club admin it returns false, and for anybody else true, also if `clubAdmin`
    // is undefined. "who has allergies" is a phrase of `medicalList` as well, which leads to the
    // table of all members, while this entry leads to the contacts. Without this line, nothing in
    // the entry would set admins apart from other team managers. The parameter gets its type from
    // `SearchEntry` through `satisfies` at the end of the list.
    isAvailable: ({ rights }) => !rights.clubAdmin,
    isHelp: true,
    words: `
      allergies of my team, who has allergies, medical information of a player, emergency contacts of my
      team, emergency number of a player, asthma, parents’ numbers in an emergency,
      alergias de mi equipo, quién tiene alergias, datos médicos de un jugador, contactos de emergencia,
      teléfono de emergencia de un jugador, asma
    `,
  },
  {
    name: 'waitingRoom',
    title: 'search.waitingRoom',
    icon: 'hourglass-outline',
    opens: { funcName: 'waitingRoom' },
    needs: ['canManageMembers'],
    words: `
      who wants to join, join requests, new applicants, let people in, accept new members, approve,
      applications, decline somebody, pending registrations, approve people, pending requests,
      new applications, accept somebody, accept players, waiting list, applicants, confirm new members,
      registration requests,
      solicitudes, nuevos miembros, aceptar a los nuevos, aprobar, rechazar a alguien,
      inscripciones pendientes, aprobar gente, solicitudes nuevas, lista de espera, aceptar jugadores,
      confirmar nuevos
    `,
  },
  {
    name: 'regForms',
    title: 'clubTools.tools.regForms',
    icon: 'clipboard-outline',
    tool: 'regForms',
    askInstead: 'administrator',
    words: `
      registration questions, ask about allergies, medical questions, consent for photos, joining form,
      sign-up form, change a question, privacy notice, welcome email, waiting room settings,
      edit the questions, ask for medical data, ask for photo permission, questionnaire,
      what we ask new members, form for new members,
      preguntas de inscripción, preguntar por alergias, formulario de inscripción, consentimiento,
      cambiar una pregunta, aviso de privacidad, preguntas del formulario, editar preguntas,
      cuestionario, formulario para nuevos,
      add a field to the form, extra field, custom question, declaration to sign, añadir un campo al formulario, campo nuevo en el formulario
    `,
  },
  {
    name: 'chaseForms',
    icon: 'mail-outline',
    tool: 'membersCenter',
    isHelp: true,
    words: `
      who hasn’t filled in the form, incomplete registration, unsigned form, missing answers,
      ask those who have registered already, ask everybody again, form not completed,
      reminder for the form, existing members answer new question,
      quién no ha rellenado el formulario, inscripción incompleta, sin firmar, faltan respuestas,
      preguntar otra vez, recordar el formulario
    `,
  },
  {
    name: 'season',
    icon: 'refresh-circle-outline',
    tool: 'membersCenter',
    needs: ['canSetUpClub'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      rollover, roll the teams over,
      new season, next season, end the season, close the season, archive season, who is staying, opt in,
      renew, new year, start of the season, change of season, pasar de temporada, begin the season,
      prepare next season, year end, roll over, end of the year, season change, old season,
      rename season,
      temporada nueva, próxima temporada, cerrar la temporada, archivar temporada, quién sigue, renovar,
      cambio de temporada, preparar la temporada, empezar temporada, fin de temporada, fin de año,
      año nuevo
    `,
  },
  {
    name: 'moveTeams',
    icon: 'shuffle-outline',
    tool: 'membersCenter',
    isHelp: true,
    words: `
      move five children to an older team, move a whole team up, change age groups, next year’s teams,
      promote children, next age group, move up,
      pasar niños a un equipo mayor, subir un equipo entero, equipos del año que viene,
      promocionar niños
    `,
  },
] satisfies SearchEntry[];
