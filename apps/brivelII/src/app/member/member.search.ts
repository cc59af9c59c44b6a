/*
 * Describes, as plain data, what people can search for about members: their own details, family,
 * teams, roles and the administration of members. An entry ties a text of search phrases to a
 * target in `opens`, which is either a function name such as `myProfile` or a path in the app such
 * as `/app/contacts`. Several entries share a target, so it is the name and the words that tell
 * them apart. Rights in `needs` and the check in `isAvailable` state for whom an entry is meant.
 * The one piece of logic here is that check, which uses the family links of the user.
 */
import type { SearchEntry } from '@app/area-search';
import { dependantIdsOf } from '@common/members';

/**
 * Commas separate the phrases in `words`, which mix English and Spanish. A phrase can run over a
 * line break, as "au pair" does in `addFamily`, so a line end is no boundary, and a forgotten
 * comma joins two phrases. The same phrase may stand in several entries: "my child stops playing"
 * is in `childLeaves`, for parents, and in `deleteMember`, which needs `canManageMembers`. Where
 * `askInstead` is set, the entry also has `needs`, and it names the role to turn to. `satisfies`
 * checks the entries against `SearchEntry` without replacing their inferred type.
 */
export default [
  {
    name: 'myProfile',
    title: 'search.myProfile',
    icon: 'person-outline',
    opens: { funcName: 'myProfile' },
    words: `
      me, my photo, my details, my account, birthday, my family, my children, data about me,
      personal data, what does the club know, profile, my page, edit my profile, profile picture,
      which data is stored, data protection, see my data,
      yo, mi foto, mis datos, mi cuenta, cumpleaños, mi familia, mis hijos, datos personales,
      qué datos tiene el club, perfil, foto de perfil, qué datos guardan, ver mis datos
    `,
  },
  {
    name: 'changeDetails',
    icon: 'create-outline',
    opens: { funcName: 'myProfile' },
    isHelp: true,
    words: `
      I moved, we moved, moved to another street, postcode, zip code, house number, typo in my name,
      maiden name, changed my number, new sim card, my email doesn’t exist any more, work email, gender,
      código postal, apellido mal, nombre de soltera, ya no uso ese correo, correo del trabajo,
      wrong age, my child’s birthday is wrong, wrong gender, misspelled name, my name is wrong, change
      my last name after the wedding, update my contact details, second phone number, two addresses,
      edad equivocada, la fecha de nacimiento de mi hijo está mal, mi nombre está mal escrito,
      actualizar mis datos, nuevo número,
      new phone number, new mobile, lost my phone, moved house, new address, change my name,
      married name, change email, wrong birthday, correct my date of birth, update my details,
      login number, edit profile, change mobile, phone lost, new sim, new phone, update address,
      new surname, can’t log in with the old number, mistake in my birthday, change date of birth,
      correct my data, login with another number, nickname,
      móvil nuevo, he perdido el móvil, me he mudado, nueva dirección, cambiar el correo,
      fecha de nacimiento mal, corregir mis datos, cambiar de número, editar perfil, teléfono nuevo,
      perdí el móvil, nueva tarjeta sim, cambiar apellidos, error en mi fecha de nacimiento,
      cambiar mis datos, apodo
    `,
  },
  {
    name: 'whoSeesDetails',
    icon: 'eye-off-outline',
    opens: { funcName: 'myProfile' },
    isHelp: true,
    words: `
      who may see phone numbers, who sees my phone number, who can see my address, hide my number,
      are my details private, data protection,
      quién ve los teléfonos, quién ve mi teléfono, quién ve mi dirección, ocultar mi número,
      protección de datos
    `,
  },
  {
    name: 'addFamily',
    icon: 'people-outline',
    opens: { funcName: 'addGuardian' },
    words: `
      twins, newborn, stepson, stepdaughter, foster child, nephew, niece, stepmother, stepfather, au
      pair, nanny, babysitter, third child,
      gemelos, hijastro, hijastra, sobrino, sobrina, madrastra, padrastro, niñera, tercer hijo,
      my baby is old enough now, new baby, add grandma to the account, let grandpa see it, both parents
      in the app, my partner can’t see the events,
      añadir a la abuela, los dos padres en la aplicación, mi pareja no ve los eventos, apuntar al
      pequeño,
      register, add my child, register my son, register my daughter, register both children,
      second child, other parent, father wants to see everything, give my husband access, my partner,
      guardian, grandparent, link my child, family account, add children, add kids,
      my wife needs access, my husband needs access, give the other parent access, second parent,
      mother and father, invite dad, invite mum, partner access, share with my wife, register child,
      enrol a child, sibling, brother, sister, add the father,
      añadir a mi hijo, apuntar a mi hija, inscribir a los dos niños, el otro padre,
      que el padre lo vea todo, acceso para mi marido, tutor, mi pareja, vincular a mi hijo,
      añadir hijos, mi mujer necesita acceso, acceso para la madre, acceso para el padre,
      segundo progenitor, hermano, hermana, inscribir a mi hijo, dar de alta a mi hijo
    `,
  },
  {
    name: 'removeGuardian',
    icon: 'person-remove-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isHelp: true,
    words: `
      restraining order, father may not come near, sole custody, court,
      orden de alejamiento, custodia exclusiva, juzgado,
      remove my ex from the account, take my ex off, my ex still sees everything,
      who can see my kids, who sees my child’s details, quién ve los datos de mis hijos,
      separated, divorce, ex husband, ex-wife, new partner should see nothing, remove a guardian,
      remove a parent, custody, ex-husband access, ex-partner, remove the father, remove the mother,
      take away access, new boyfriend, new girlfriend, hide from my ex, revoke access,
      other parent should not see, privacy after separation,
      separados, divorcio, exmarido, exmujer, la nueva pareja no debe ver nada, quitar un tutor,
      custodia, quitar acceso al padre, quitar acceso a la madre, mi ex, ocultar a mi ex, nuevo novio,
      nueva novia
    `,
  },
  {
    name: 'comingOfAge',
    icon: 'person-circle-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isHelp: true,
    words: `
      dad in the chat, don’t want my dad in the chat, secret from my parents, parents control,
      no quiero que mi padre lo lea, control parental,
      who reads my child’s messages, can my mom see my chat, can my parents read this, see my child’s
      messages, leer los mensajes de mi hijo, ve mi madre el chat,
      i am 18 now, turned 18, turning 18, 18th birthday, i am an adult now, my son is 18, my daughter is 18,
      my mother reads my messages, my parents see everything, my parents read my chats,
      my mother should not see my details, my father should not see my profile, remove my parents,
      tengo 18 años, cumplo 18, he cumplido 18, mayor de edad, mi hijo ya tiene 18,
      mi madre lee mis mensajes, mis padres lo ven todo, mis padres leen mis chats,
      que mi madre no vea mis datos, quitar a mis padres
    `,
  },
  {
    name: 'childLeaves',
    icon: 'exit-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // Limits this entry to users with at least one dependant in the address book of the given
    // club. Two ids give 2 > 0, so the entry is available; an empty list gives 0 > 0, so it isn't.
    // Children who are linked only in another address book don't count, because the lookup is made
    // with this club's `addressBookId`. As a function, it judges the user and club that it is
    // called with, so nothing is fixed when the list is loaded. `addFamily` has no such check,
    // since it also serves people who have no child linked yet.
    isAvailable: ({ user, club }) => dependantIdsOf(user, club.addressBookId).length > 0,
    isHelp: true,
    words: `
      my child doesn’t want to go to training,
      el niño no quiere ir a entrenar,
      hates it, too much school, other hobby, changing sports, last day, my child is moving away,
      odia el fútbol, demasiados deberes, cambia de deporte,
      my son doesn’t want to come back, my daughter doesn’t want to go any more,
      no quiere volver, mi hija no quiere ir más,
      he doesn’t want to play any more,
      no quiere jugar más,
      my daughter doesn’t like it any more, my son wants to quit, stop soccer, stop swimming, end my
      child’s membership, my child wants to stop,
      mi hija no quiere seguir, mi hijo quiere dejarlo, mi hija ya no quiere jugar,
      my child stops playing, my son stops playing, my daughter stops playing,
      one child leaves and the other stays,
      my son leaves the club, my daughter leaves the team, take my child out of the team,
      cancel my child’s membership, remove my child, deregister my child, child quits,
      my son leaves the club at the end of the season, my daughter leaves the club next season,
      mi hijo deja de jugar, mi hija deja el club, un hijo lo deja y el otro sigue, dar de baja a mi hijo,
      baja de mi hija, sacar a mi hijo del equipo, borrar a mi hijo, mi hijo ya no juega,
      mi hijo se va al final de la temporada
    `,
  },
  {
    name: 'photoConsent',
    icon: 'camera-outline',
    opens: { funcName: 'registrationForm' },
    isHelp: true,
    words: `
      website photos of my child, without asking, tag me, social media, tiktok, yearbook,
      sin permiso en la web, etiquetar, tiktok,
      don’t want my face online, don’t put my child on instagram, no photos please,
      no quiero salir en fotos, no subir a mi hija a instagram,
      no pictures online, keep photos off the internet, don’t post my child, no fotos en internet,
      photos of my child, no photos, photo permission, publish pictures, image rights, consent,
      withdraw consent, forbid photos, don’t publish my child, don’t publish pictures, no pictures,
      under 18 photo rules, photos of under 18s, photo rules, fotos de menores,
      picture rights, photo rights, photo consent, child must not be in photos,
      hide my child on the website, publication,
      fotos de mi hijo, sin fotos, permiso de fotos, derechos de imagen, consentimiento,
      prohibir fotos, no publicar fotos, no publicar a mi hijo, derechos de fotos,
      que no salga en la web,
      photo online, autorización de fotos, autorización de imagen
    `,
  },
  {
    name: 'myStats',
    icon: 'stats-chart-outline',
    opens: { funcName: 'myProfile' },
    isHelp: true,
    words: `
      assists, saves, minutes played, clean sheets, personal best, ranking of players,
      asistencias de gol, paradas, minutos jugados, mi marca,
      how many games did my son play, goals of my daughter, my goal is missing, I scored but it’s not
      there,
      goles de mi hija, falta mi gol, marqué y no sale,
      how many matches have I played, my goals, my statistics, appearances, my season, caps,
      goals I scored, games played, number of matches, how many goals have I scored, my results,
      personal statistics, my performance, how often did I play,
      cuántos partidos he jugado, mis goles, mis estadísticas, mi temporada, goles que he marcado,
      partidos jugados, cuántos goles llevo, estadísticas personales
    `,
  },
  {
    name: 'playerStats',
    icon: 'stats-chart-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      stats of a player, statistics of a player, goals of a player, how often has somebody played,
      estadísticas de un jugador, goles de un jugador
    `,
  },
  {
    name: 'childAccount',
    icon: 'person-circle-outline',
    opens: { funcName: 'myProfile' },
    isHelp: true,
    words: `
      tablet for my son, app for my daughter, child has a phone now, let my son answer himself, my kid
      wants to chat with the team,
      mi hija tiene móvil, que conteste él mismo, chat para mi hijo,
      my child wants their own login, child turns 16, own account, teenager account, son wants the app,
      daughter wants the app, login for my child, teenager login, login for my son, phone for my son,
      daughter gets her own account, child’s own phone, separate account, independent account,
      16 years old, own access,
      cuenta para mi hijo, mi hija cumple 16, cuenta propia, que mi hijo entre solo,
      mi hijo quiere la aplicación, cuenta para adolescente, cuenta separada,
      que mi hija tenga la aplicación, 16 años
    `,
  },
  {
    name: 'changeTeam',
    icon: 'swap-horizontal-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      b team, demoted, promoted, move down, group is full, saturday group, other time slot, play with
      friends,
      equipo b, lo han bajado, grupo del sábado, otro horario, con sus amigos, cambiar de grupo,
      play up a team, play with the older kids,
      jugar con los mayores,
      is my child old enough, too young for the team, too old for the team, which age group, qué categoría le
      toca, demasiado pequeño para el equipo,
      put a player in a team, change team, move up a team, older team, play in two teams, switch teams,
      put somebody in a team, remove from the team, transfer a player, age group, other team,
      other age group, next age group, promote a player, put into another squad,
      wants to play in another team, assign to a team, allocate teams, second team,
      remove player from team,
      cambiar de equipo, subir de equipo, equipo de mayores, jugar en dos equipos,
      poner a alguien en un equipo, quitar del equipo, cambiar de categoría, otro equipo,
      otra categoría, ascender a un jugador, asignar equipo, segundo equipo, sacar del equipo
    `,
  },
  {
    name: 'leaveTeam',
    icon: 'exit-outline',
    opens: { funcName: 'startChat' },
    isHelp: true,
    words: `
      I was taken off the team, they removed me from the team,
      me han quitado del equipo, me han sacado del equipo,
      I don’t want to play any more,
      no quiero jugar más, quiero dejar el equipo,
      quit the team, leave a team, leave my team, not in this team any more, wrong team, I’m in the
      wrong team, take me out of the team,
      dejar el equipo, salir del equipo, ya no estoy en este equipo, equipo equivocado, sacarme del
      equipo
    `,
  },
  {
    name: 'missingTeam',
    icon: 'search-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isHelp: true,
    words: `
      waiting for approval, pending, application status, not approved, what happens after I sign up, I
      signed up but see nothing, where is everything, app shows nothing, blank page, wrong team shown,
      pendiente de aprobación, estado de mi solicitud, me apunté y no veo nada, página en blanco,
      can’t find the match, the game isn’t in the calendar, I only see old events, where is my child’s
      game, app shows the wrong club,
      no encuentro el partido, no sale el partido en el calendario,
      I don’t see my team, can’t see my child, my team is missing, my child is missing, no events,
      calendar is empty, nothing here, app is empty, not in a team, my kid isn’t listed, still waiting,
      not accepted yet,
      no veo mi equipo, no veo a mi hijo, falta mi equipo, no sale mi hija, no hay eventos, el
      calendario está vacío, no hay nada, no aparece mi equipo, sigo esperando, no me han aceptado
    `,
  },
  {
    name: 'makeCoach',
    icon: 'ribbon-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      coach my son’s team,
      entrenar al equipo de mi hijo,
      substitute coach, stand-in coach, somebody covers for me, admin for one section, admin for juniors,
      coach is ill, coach is sick, entrenador sustituto, suplente del entrenador, relevo, entrenador enfermo,
      assistant coach, new coach, team manager, somebody else runs the team,
      on holiday and leave the team to somebody, hand over the team, head of juniors, section manager,
      captain, share the work, deputy, second coach, responsible for a section, responsible for juniors,
      co-trainer, co-coach, substitute coach, give my assistant access, replacement coach, stand-in,
      while I am away, coach rights, section leader, junior coordinator, head of section,
      department head, let somebody manage the team, delegate, coach of the new team, team leader,
      entrenador ayudante, nuevo entrenador, responsable del equipo, dejar el equipo a otro,
      coordinador, jefe de sección, capitán, segundo entrenador, delegado, entrenador suplente,
      acceso para mi ayudante, responsable de juveniles, coordinador de la cantera, delegar,
      mientras estoy fuera,
      no coach for a team, coach is leaving, remove a coach, falta un entrenador, se va un entrenador
    `,
  },
  {
    name: 'editMember',
    icon: 'create-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['canManageMembers'],
    isHelp: true,
    words: `
      member moved house, member’s new phone number, correct a name, wrong email of a member,
      edit a member, update somebody’s address, wrong number of a member, update member,
      change address for somebody, correct a birthday, new phone of a member, member data,
      un miembro se ha mudado, nuevo teléfono de un socio, corregir un nombre, editar un miembro,
      datos de un socio, cambiar móvil de un jugador, actualizar miembro, dirección de un miembro
    `,
  },
  {
    name: 'memberData',
    icon: 'document-text-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['canManageMembers'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      which data do we have about a child, what do we store about a member, data protection, gdpr,
      subject access request, delete some data, delete data of a child, erase data, remove data,
      delete an answer, a parent asks for the data of their child, personal data of a member,
      qué datos tenemos de un niño, protección de datos, borrar algunos datos, borrar los datos,
      borrar una respuesta, datos personales de un socio, qué sabe el club de mi hijo,
      data protection request, solicitud de protección de datos
    `,
  },
  {
    name: 'deleteMember',
    icon: 'trash-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['canManageMembers'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      delete a member, somebody left the club, kick out, expel, my child stops playing,
      take my child out, deregister, unsubscribe a member, right to be forgotten, duplicate member, same person twice, merge two records,
      fire a member, ban a member, exclude, suspend a member, take off the list, left the club,
      remove a player, member resigned, former member, child quits, son quits, no longer plays,
      stop my child’s membership, cancel child’s membership, revoke access, block a former member,
      delete profile,
      eliminar un miembro, dar de baja, alguien ha dejado el club, expulsar, mi hijo deja de jugar,
      borrar a mi hijo, miembro duplicado, dos veces la misma persona,
      echar a un socio, excluir, ya no juega, ya no está en el club, mi hija ya no juega, exsocio,
      borrar perfil, quitar de la lista, baja de un jugador,
      member died, somebody passed away, resignation letter, member gave notice, ha fallecido, ha muerto, carta de baja
    `,
  },
  {
    name: 'makeAdmin',
    icon: 'key-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['canSetUpClub'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      new admin, admin rights, hand over the club, give access, permissions, successor,
      remove an administrator, step down, make someone admin, transfer ownership, new owner,
      new president, new chairman, replace me, hand over, give admin rights, second admin, co-admin,
      somebody else should run the club, transfer the club, I want to step back, full access,
      permisos de administrador, ceder el club, nuevo administrador, dar acceso,
      quitar un administrador, sucesor, traspasar el club, nuevo presidente, otro administrador,
      que otro lleve el club, dejar el cargo, sustituirme, acceso completo,
      give somebody admin, make my wife admin, quit as administrator, dejar de ser administrador, dimitir
    `,
  },
  {
    name: 'duplicateMember',
    icon: 'copy-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['canManageMembers'],
    isHelp: true,
    words: `
      I have two accounts, tengo dos cuentas,
      duplicate member, merge two records, two accounts, double entry, same person twice,
      combine accounts, combine profiles, merge accounts, two profiles for one person, double member,
      double profile, exists twice,
      miembro duplicado, unir dos fichas, dos cuentas, repetido, dos veces la misma persona,
      juntar cuentas, perfil repetido, fusionar, está dos veces
    `,
  },
] satisfies SearchEntry[];
