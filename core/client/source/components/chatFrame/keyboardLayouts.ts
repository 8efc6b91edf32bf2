/** Text that was typed in the wrong keyboard layout: the same keys in the other one. */

const rows = {
  en: "qwertyuiop[]asdfghjkl;'zxcvbnm,.QWERTYUIOP{}ASDFGHJKL:ZXCVBNM<>`~\"",
  ru: "йцукенгшщзхъфывапролджэячсмитьбюЙЦУКЕНГШЩЗХЪФЫВАПРОЛДЖЯЧСМИТЬБЮёЁЭ",
  uk: "йцукенгшщзхїфівапролджєячсмитьбюЙЦУКЕНГШЩЗХЇФІВАПРОЛДЖЯЧСМИТЬБЮ`~Є",
};

/** English letters become those of the interface language, and Russian ones English; what no layout has stays. */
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
