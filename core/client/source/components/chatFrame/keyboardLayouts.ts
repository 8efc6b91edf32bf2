/** Corrects text that was typed in the wrong keyboard layout. Characters at the same position are on the same key. */

const rows = {
  en: "qwertyuiop[]asdfghjkl;'zxcvbnm,.QWERTYUIOP{}ASDFGHJKL:ZXCVBNM<>`~\"",
  ru: "йцукенгшщзхъфывапролджэячсмитьбюЙЦУКЕНГШЩЗХЪФЫВАПРОЛДЖЯЧСМИТЬБЮёЁЭ",
  uk: "йцукенгшщзхїфівапролджєячсмитьбюЙЦУКЕНГШЩЗХЇФІВАПРОЛДЖЯЧСМИТЬБЮ`~Є",
};

/**
 * Converts English letters to the layout of the interface language, and Russian ones to English. Other characters stay
 * as they are.
 */
export function changeLayout(text: string, language: string): string {
  const own = rows[language as keyof typeof rows] ?? rows.en;
  return [...text]
    .map((char) => {
      const latin = rows.en.indexOf(char);
      if (latin >= 0) return own[latin];
      const cyrillic = rows.ru.indexOf(char);
      return cyrillic >= 0 ? rows.en[cyrillic] : char;
    })
    .join("");
}
