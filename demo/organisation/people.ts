import { CMD } from "../../core/client/modules/cmd/cmd.ts";

const { online, away, dnd, offline } = CMD.userStates;
const [man, woman] = [1, 2];

/**
 * The employees: login, name, sex, department (its path in the contact tree), position, and the state that others see.
 */
export const colleagues: [
  login: string,
  name: string,
  sex: number,
  department: string,
  position: string,
  presence: number,
][] = [
  ["ann", "Ann Miller", woman, "Studio/Design", "Head of design", offline],
  ["boris", "Борис Левченко", man, "Майстерня/Склад", "Завідувач складу", offline],
  ["olena", "Олена Коваль", woman, "Продажі", "Керівниця продажів", offline],
  ["maya", "Maya Lindqvist", woman, "Support", "Customer support", online],
  ["victor", "Victor Hale", man, "Management", "Managing director", dnd],
  ["ingrid", "Ingrid Solberg", woman, "Management", "Office manager", online],
  ["leo", "Leo Mensah", man, "Studio/Design", "Furniture designer", online],
  ["chloe", "Chloe Martin", woman, "Studio/Design", "Photographer", away],
  ["priya", "Priya Nair", woman, "Studio/Software", "Head of software", online],
  ["tomas", "Tomáš Novák", man, "Studio/Software", "Developer", online],
  ["samuel", "Samuel Okoro", man, "Studio/Software", "System administrator", online],
  ["noah", "Noah Fischer", man, "Studio/Software", "Tester", offline],
  ["hanna", "Hanna Weber", woman, "Sales", "Head of export sales", online],
  ["emma", "Emma Rossi", woman, "Sales", "Account manager", away],
  ["oliver", "Oliver Grant", man, "Sales", "Account manager", offline],
  ["jonas", "Jonas Lind", man, "Support", "Customer support", offline],
  ["zofia", "Zofia Nowak", woman, "Support", "Field service", away],
  ["dmytro", "Дмитро Савчук", man, "Майстерня/Виробництво", "Начальник виробництва", online],
  ["taras", "Тарас Бондар", man, "Майстерня/Виробництво", "Столяр", online],
  ["andrii", "Андрій Мельник", man, "Майстерня/Виробництво", "Столяр", away],
  ["mykola", "Микола Гриценко", man, "Майстерня/Виробництво", "Майстер з оздоблення", offline],
  ["sofiia", "Софія Ткачук", woman, "Майстерня/Склад", "Логістка", online],
  ["yurii", "Юрій Панченко", man, "Майстерня/Склад", "Водій", away],
  ["iryna", "Ірина Шевчук", woman, "Продажі", "Менеджерка", online],
  ["kateryna", "Катерина Лисенко", woman, "Продажі", "Менеджерка", offline],
  ["pavlo", "Павло Кравець", man, "Продажі", "Менеджер", offline],
  ["natalia", "Наталья Орлова", woman, "Бухгалтерия", "Главный бухгалтер", online],
  ["sergey", "Сергей Волков", man, "Бухгалтерия", "Бухгалтер", online],
  ["galina", "Галина Белова", woman, "Бухгалтерия", "Кассир", offline],
  ["lucas", "Lucas Moreau", man, "Management", "Lawyer", offline],
];

/** Heads of departments. */
export const leads = new Set(["ann", "boris", "olena", "victor", "priya", "hanna", "dmytro", "natalia"]);

/** Accounts for trying out the client. The password is the login. */
export const trialLogins = ["ann", "boris", "olena"];
