/**
 * The emoji of the picker, in order. Each row holds the character, its name, its shortcuts and sometimes keywords. Each
 * emoji has an image in modules/smileys/, named after its code point.
 */
export const emojiPackages: readonly (readonly string[])[] = [
  // Faces
  rows(`
&#x1F600|grinning face|:grinning:|smiling,face,smile,happy,joy
&#x1F603|grinning face with big eyes|:smiley: :-D :D
&#x1F604|grinning face with smiling eyes|:smile:
&#x1F601|beaming face with smiling eyes|:grin:
&#x1F606|grinning squinting face|:laughing:
&#x1F605|grinning face with sweat|:sweat_smile:
&#x1F602|face with tears of joy|:joy:
&#x1F642|slightly smiling face|:slightly_smiling_face:
&#x1F643|upside-down face|:upside_down_face:
&#x1F609|winking face|:wink: ;-) ;)
&#x1F60A|smiling face with smiling eyes|:blush:
&#x1F607|smiling face with halo|:innocent:
&#x1F60D|smiling face with heart-eyes|:heart_eyes:
&#x1F618|face blowing a kiss|:kissing_heart:
&#x1F617|kissing face|:kissing:
&#x263A|smiling face|:relaxed:
&#x1F61A|kissing face with closed eyes|:kissing_closed_eyes:
&#x1F619|kissing face with smiling eyes|:kissing_smiling_eyes:
&#x1F60B|face savoring food|:yum:
&#x1F61B|face with tongue|:stuck_out_tongue: :-P :P
&#x1F61C|winking face with tongue|:stuck_out_tongue_winking_eye:
&#x1F61D|squinting face with tongue|:stuck_out_tongue_closed_eyes:
&#x1F911|money-mouth face|:money_mouth_face:
&#x1F917|smiling face with open hands|:hugging_face:
&#x1F914|thinking face|:thinking_face:
&#x1F910|zipper-mouth face|:zipper_mouth_face:
&#x1F610|neutral face|:neutral_face:
&#x1F611|expressionless face|:expressionless:
&#x1F636|face without mouth|:no_mouth:
&#x1F60F|smirking face|:smirk:
&#x1F612|unamused face|:unamused:
&#x1F644|face with rolling eyes|:face_with_rolling_eyes:
&#x1F62C|grimacing face|:grimacing:
&#x1F60C|relieved face|:relieved:
&#x1F614|pensive face|:pensive:
&#x1F62A|sleepy face|:sleepy:
&#x1F634|sleeping face|:sleeping:
&#x1F637|face with medical mask|:mask:
&#x1F912|face with thermometer|:face_with_thermometer:
&#x1F915|face with head-bandage|:face_with_head_bandage:
&#x1F635|face with crossed-out eyes|:dizzy_face:
&#x1F60E|smiling face with sunglasses|:sunglasses:
&#x1F913|nerd face|:nerd_face:
&#x1F615|confused face|:confused:
&#x1F61F|worried face|:worried:
&#x1F641|slightly frowning face|:slightly_frowning_face:
&#x2639|frowning face|:white_frowning_face:
&#x1F62E|face with open mouth|:open_mouth: :-O :O
&#x1F62F|hushed face|:hushed:
&#x1F632|astonished face|:astonished:
&#x1F633|flushed face|:flushed:
&#x1F626|frowning face with open mouth|:frowning:
&#x1F627|anguished face|:anguished:
&#x1F628|fearful face|:fearful:
&#x1F630|anxious face with sweat|:cold_sweat:
&#x1F625|sad but relieved face|:disappointed_relieved:
&#x1F622|crying face|:cry: :'(
&#x1F62D|loudly crying face|:sob:
&#x1F631|face screaming in fear|:scream:
&#x1F616|confounded face|:confounded:
&#x1F623|persevering face|:persevere:
&#x1F61E|disappointed face|:disappointed: :-( :(
&#x1F613|downcast face with sweat|:sweat:
&#x1F629|weary face|:weary:
&#x1F62B|tired face|:tired_face:
&#x1F624|face with steam from nose|:triumph:
&#x1F621|enraged face|:rage:
&#x1F620|angry face|:angry:
&#x1F608|smiling face with horns|:smiling_imp:
&#x1F47F|angry face with horns|:imp:
&#x1F480|skull|:skull:
&#x1F4A9|pile of poo|:hankey:
&#x1F479|ogre|:japanese_ogre:
&#x1F47A|goblin|:japanese_goblin:
&#x1F47B|ghost|:ghost:
&#x1F47D|alien|:alien:
&#x1F47E|alien monster|:space_invader:
&#x1F916|robot|:robot_face:
&#x1F63A|grinning cat|:smiley_cat:
&#x1F638|grinning cat with smiling eyes|:smile_cat:
&#x1F639|cat with tears of joy|:joy_cat:
&#x1F63B|smiling cat with heart-eyes|:heart_eyes_cat:
&#x1F63C|cat with wry smile|:smirk_cat:
&#x1F63D|kissing cat|:kissing_cat:
&#x1F640|weary cat|:scream_cat:
&#x1F63F|crying cat|:crying_cat_face:
&#x1F63E|pouting cat|:pouting_cat:
`),
  // People
  rows(`
&#x1F5E3|speaking head|:speaking_head_in_silhouette:
&#x1F476|baby|:baby:
&#x1F466|boy|:boy:
&#x1F467|girl|:girl:
&#x1F471|person blond hair|:person_with_blond_hair:
&#x1F468|man|:man:
&#x1F469|woman|:woman:
&#x1F474|old man|:older_man:
&#x1F475|old woman|:older_woman:
&#x1F64D|person frowning|:person_frowning:
&#x1F64E|person pouting|:person_with_pouting_face:
&#x1F645|person gesturing NO|:no_good:
&#x1F646|person gesturing OK|:ok_woman:
&#x1F481|person tipping hand|:information_desk_person:
&#x1F64B|person raising hand|:raising_hand:
&#x1F647|person bowing|:bow:
&#x1F46E|police officer|:cop:
&#x1F575|detective|:sleuth_or_spy:
&#x1F482|guard|:guardsman:
&#x1F477|construction worker|:construction_worker:
&#x1F478|princess|:princess:
&#x1F473|person wearing turban|:man_with_turban:
&#x1F472|person with skullcap|:man_with_gua_pi_mao:
&#x1F470|person with veil|:bride_with_veil:
&#x1F47C|baby angel|:angel:
&#x1F385|Santa Claus|:santa:
&#x1F6B6|person walking|:walking:
&#x1F3C3|person running|:runner:
&#x1F483|woman dancing|:dancer:
&#x1F574|person in suit levitating|:man_in_business_suit_levitating:
&#x1F46F|people with bunny ears|:dancers:
&#x1F3C7|horse racing|:horse_racing:
&#x26F7|skier|:skier:
&#x1F3C2|snowboarder|:snowboarder:
&#x1F3CC|person golfing|:golfer:
&#x1F3C4|person surfing|:surfer:
&#x1F6A3|person rowing boat|:rowboat:
&#x1F3CA|person swimming|:swimmer:
&#x1F3CB|person lifting weights|:weight_lifter:
&#x1F6B4|person biking|:bicyclist:
&#x1F6B5|person mountain biking|:mountain_bicyclist:
&#x1F46D|women holding hands|:two_women_holding_hands:
&#x1F46B|woman and man holding hands|:man_and_woman_holding_hands:
&#x1F46C|men holding hands|:two_men_holding_hands:
&#x1F48F|kiss|:couplekiss:
&#x1F491|couple with heart|:couple_with_heart:
&#x1F464|bust in silhouette|:bust_in_silhouette:
&#x1F465|busts in silhouette|:busts_in_silhouette:
&#x1F46A|family|:family:
&#x26F9|person bouncing ball|:person_with_ball:
`),
  // Hands
  rows(`
&#x1F450|open hands|:open_hands:
&#x1F44B|waving hand|:wave:
&#x1F590|hand with fingers splayed|:raised_hand_with_fingers_splayed:
&#x270B|raised hand|:hand:
&#x1F596|vulcan salute|:spock-hand:
&#x1F44C|OK hand|:ok_hand:
&#x270C|victory hand|:v:
&#x1F918|sign of the horns|:the_horns:
&#x1F448|backhand index pointing left|:point_left:
&#x1F449|backhand index pointing right|:point_right:
&#x1F446|backhand index pointing up|:point_up_2:
&#x1F595|middle finger|:middle_finger:
&#x1F447|backhand index pointing down|:point_down:
&#x261D|index pointing up|:point_up:
&#x1F44D|thumbs up|:+1:
&#x1F44E|thumbs down|:-1:
&#x270A|raised fist|:fist:
&#x1F44A|oncoming fist|:facepunch:
&#x1F44F|clapping hands|:clap:
&#x1F64C|raising hands|:raised_hands:
&#x1F64F|folded hands|:pray:
&#x270D|writing hand|:writing_hand:
&#x1F4AA|flexed biceps|:muscle:
&#x1F485|nail polish|:nail_care:
`),
  // Food and drink
  rows(`
&#x1F34F|green apple|:green_apple:
&#x1F347|grapes|:grapes:
&#x1F348|melon|:melon:
&#x1F349|watermelon|:watermelon:
&#x1F34A|tangerine|:tangerine:
&#x1F34B|lemon|:lemon:
&#x1F34C|banana|:banana:
&#x1F34D|pineapple|:pineapple:
&#x1F34E|red apple|:apple:
&#x1F350|pear|:pear:
&#x1F351|peach|:peach:
&#x1F352|cherries|:cherries:
&#x1F353|strawberry|:strawberry:
&#x1F345|tomato|:tomato:
&#x1F346|eggplant|:eggplant:
&#x1F33D|ear of corn|:corn:
&#x1F336|hot pepper|:hot_pepper:
&#x1F330|chestnut|:chestnut:
&#x1F35E|bread|:bread:
&#x1F9C0|cheese wedge|:cheese_wedge:
&#x1F356|meat on bone|:meat_on_bone:
&#x1F357|poultry leg|:poultry_leg:
&#x1F354|hamburger|:hamburger:
&#x1F35F|french fries|:fries:
&#x1F355|pizza|:pizza:
&#x1F32D|hot dog|:hotdog:
&#x1F32E|taco|:taco:
&#x1F32F|burrito|:burrito:
&#x1F373|cooking|:fried_egg:
&#x1F372|pot of food|:stew:
&#x1F37F|popcorn|:popcorn:
&#x1F371|bento box|:bento:
&#x1F359|rice ball|:rice_ball:
&#x1F35A|cooked rice|:rice:
&#x1F35B|curry rice|:curry:
&#x1F35C|steaming bowl|:ramen:
&#x1F35D|spaghetti|:spaghetti:
&#x1F360|roasted sweet potato|:sweet_potato:
&#x1F362|oden|:oden:
&#x1F363|sushi|:sushi:
&#x1F364|fried shrimp|:fried_shrimp:
&#x1F361|dango|:dango:
&#x1F366|soft ice cream|:icecream:
&#x1F367|shaved ice|:shaved_ice:
&#x1F368|ice cream|:ice_cream:
&#x1F369|doughnut|:doughnut:
&#x1F36A|cookie|:cookie:
&#x1F382|birthday cake|:birthday:
&#x1F370|shortcake|:cake:
&#x1F36B|chocolate bar|:chocolate_bar:
&#x1F36C|candy|:candy:
&#x1F36D|lollipop|:lollipop:
&#x1F36E|custard|:custard:
&#x1F36F|honey pot|:honey_pot:
&#x1F37C|baby bottle|:baby_bottle:
&#x2615|hot beverage|:coffee:
&#x1F375|teacup without handle|:tea:
&#x1F376|sake|:sake:
&#x1F37E|bottle with popping cork|:champagne:
&#x1F377|wine glass|:wine_glass:
&#x1F378|cocktail glass|:cocktail:
&#x1F379|tropical drink|:tropical_drink:
&#x1F37A|beer mug|:beer:
&#x1F37B|clinking beer mugs|:beers:
&#x1F374|fork and knife|:fork_and_knife:
&#x1F37D|fork and knife with plate|:knife_fork_plate:
`),
  // Animals, plants and the sky
  rows(`
&#x1F436|dog face|:dog:
&#x1F648|see-no-evil monkey|:see_no_evil:
&#x1F649|hear-no-evil monkey|:hear_no_evil:
&#x1F64A|speak-no-evil monkey|:speak_no_evil:
&#x1F435|monkey face|:monkey_face:
&#x1F412|monkey|:monkey:
&#x1F415|dog|:dog2:
&#x1F429|poodle|:poodle:
&#x1F43A|wolf|:wolf:
&#x1F431|cat face|:cat:
&#x1F408|cat|:cat2:
&#x1F981|lion|:lion_face:
&#x1F42F|tiger face|:tiger:
&#x1F405|tiger|:tiger2:
&#x1F406|leopard|:leopard:
&#x1F434|horse face|:horse:
&#x1F40E|horse|:racehorse:
&#x1F984|unicorn|:unicorn_face:
&#x1F42E|cow face|:cow:
&#x1F402|ox|:ox:
&#x1F403|water buffalo|:water_buffalo:
&#x1F404|cow|:cow2:
&#x1F437|pig face|:pig:
&#x1F416|pig|:pig2:
&#x1F417|boar|:boar:
&#x1F43D|pig nose|:pig_nose:
&#x1F40F|ram|:ram:
&#x1F411|ewe|:sheep:
&#x1F410|goat|:goat:
&#x1F42A|camel|:dromedary_camel:
&#x1F42B|two-hump camel|:camel:
&#x1F418|elephant|:elephant:
&#x1F42D|mouse face|:mouse:
&#x1F401|mouse|:mouse2:
&#x1F400|rat|:rat:
&#x1F439|hamster|:hamster:
&#x1F430|rabbit face|:rabbit:
&#x1F407|rabbit|:rabbit2:
&#x1F43F|chipmunk|:chipmunk:
&#x1F43B|bear|:bear:
&#x1F428|koala|:koala:
&#x1F43C|panda|:panda_face:
&#x1F43E|paw prints|:feet:
&#x1F983|turkey|:turkey:
&#x1F414|chicken|:chicken:
&#x1F413|rooster|:rooster:
&#x1F423|hatching chick|:hatching_chick:
&#x1F424|baby chick|:baby_chick:
&#x1F425|front-facing baby chick|:hatched_chick:
&#x1F426|bird|:bird:
&#x1F427|penguin|:penguin:
&#x1F54A|dove|:dove_of_peace:
&#x1F438|frog|:frog:
&#x1F40A|crocodile|:crocodile:
&#x1F422|turtle|:turtle:
&#x1F40D|snake|:snake:
&#x1F432|dragon face|:dragon_face:
&#x1F409|dragon|:dragon:
&#x1F433|spouting whale|:whale:
&#x1F40B|whale|:whale2:
&#x1F42C|dolphin|:dolphin:
&#x1F41F|fish|:fish:
&#x1F420|tropical fish|:tropical_fish:
&#x1F421|blowfish|:blowfish:
&#x1F419|octopus|:octopus:
&#x1F41A|spiral shell|:shell:
&#x1F980|crab|:crab:
&#x1F40C|snail|:snail:
&#x1F41B|bug|:bug:
&#x1F41C|ant|:ant:
&#x1F41D|honeybee|:bee:
&#x1F41E|lady beetle|:ladybug:
&#x1F577|spider|:spider:
&#x1F578|spider web|:spider_web:
&#x1F982|scorpion|:scorpion:
&#x1F490|bouquet|:bouquet:
&#x1F338|cherry blossom|:cherry_blossom:
&#x1F4AE|white flower|:white_flower:
&#x1F3F5|rosette|:rosette:
&#x1F339|rose|:rose:
&#x1F33A|hibiscus|:hibiscus:
&#x1F33B|sunflower|:sunflower:
&#x1F33C|blossom|:blossom:
&#x1F337|tulip|:tulip:
&#x1F331|seedling|:seedling:
&#x1F332|evergreen tree|:evergreen_tree:
&#x1F333|deciduous tree|:deciduous_tree:
&#x1F334|palm tree|:palm_tree:
&#x1F335|cactus|:cactus:
&#x1F33E|sheaf of rice|:ear_of_rice:
&#x1F33F|herb|:herb:
&#x2618|shamrock|:shamrock:
&#x1F340|four leaf clover|:four_leaf_clover:
&#x1F341|maple leaf|:maple_leaf:
&#x1F342|fallen leaf|:fallen_leaf:
&#x1F343|leaf fluttering in wind|:leaves:
&#x1F344|mushroom|:mushroom:
&#x1F311|new moon|:new_moon:
&#x1F312|waxing crescent moon|:waxing_crescent_moon:
&#x1F313|first quarter moon|:first_quarter_moon:
&#x1F314|waxing gibbous moon|:moon:
&#x1F315|full moon|:full_moon:
&#x1F316|waning gibbous moon|:waning_gibbous_moon:
&#x1F317|last quarter moon|:last_quarter_moon:
&#x1F318|waning crescent moon|:waning_crescent_moon:
&#x1F319|crescent moon|:crescent_moon:
&#x1F30D|globe showing Europe-Africa|:earth_africa:
&#x1F30E|globe showing Americas|:earth_americas:
&#x1F30F|globe showing Asia-Australia|:earth_asia:
&#x2600|sun|:sunny:
&#x26C5|sun behind cloud|:partly_sunny:
&#x2601|cloud|:cloud:
&#x1F327|cloud with rain|:rain_cloud:
&#x1F329|cloud with lightning|:lightning:
&#x2602|umbrella|:umbrella:
&#x26A1|high voltage|:zap:
&#x2B50|star|:star:
&#x1F31F|glowing star|:star2:
&#x1F308|rainbow|:rainbow:
&#x2744|snowflake|:snowflake:
`),
  // Transport and landmarks
  rows(`
&#x1F6B2|bicycle|:bike:
&#x1F682|locomotive|:steam_locomotive:
&#x1F683|railway car|:railway_car:
&#x1F684|high-speed train|:bullettrain_side:
&#x1F685|bullet train|:bullettrain_front:
&#x1F686|train|:train2:
&#x1F687|metro|:metro:
&#x1F688|light rail|:light_rail:
&#x1F68A|tram|:tram:
&#x1F69D|monorail|:monorail:
&#x1F69E|mountain railway|:mountain_railway:
&#x1F68B|tram car|:train:
&#x1F68C|bus|:bus:
&#x1F68D|oncoming bus|:oncoming_bus:
&#x1F68E|trolleybus|:trolleybus:
&#x1F690|minibus|:minibus:
&#x1F691|ambulance|:ambulance:
&#x1F692|fire engine|:fire_engine:
&#x1F693|police car|:police_car:
&#x1F694|oncoming police car|:oncoming_police_car:
&#x1F695|taxi|:taxi:
&#x1F696|oncoming taxi|:oncoming_taxi:
&#x1F697|automobile|:car:
&#x1F698|oncoming automobile|:oncoming_automobile:
&#x1F699|sport utility vehicle|:blue_car:
&#x1F69A|delivery truck|:truck:
&#x1F69B|articulated lorry|:articulated_lorry:
&#x1F69C|tractor|:tractor:
&#x1F3CE|racing car|:racing_car:
&#x1F3CD|motorcycle|:racing_motorcycle:
&#x1F6A5|horizontal traffic light|:traffic_light:
&#x1F6A6|vertical traffic light|:vertical_traffic_light:
&#x26F5|sailboat|:boat:
&#x1F6A4|speedboat|:speedboat:
&#x1F6F3|passenger ship|:passenger_ship:
&#x26F4|ferry|:ferry:
&#x1F6E5|motor boat|:motor_boat:
&#x1F6A2|ship|:ship:
&#x2693|anchor|:anchor:
&#x2708|airplane|:airplane:
&#x1F6E9|small airplane|:small_airplane:
&#x1F6EB|airplane departure|:airplane_departure:
&#x1F6EC|airplane arrival|:airplane_arriving:
&#x1F681|helicopter|:helicopter:
&#x1F69F|suspension railway|:suspension_railway:
&#x1F6A0|mountain cableway|:mountain_cableway:
&#x1F6A1|aerial tramway|:aerial_tramway:
&#x1F6F0|satellite|:satellite:
&#x1F680|rocket|:rocket:
&#x1F5FC|Tokyo tower|:tokyo_tower:
&#x1F5FD|Statue of Liberty|:statue_of_liberty:
&#x1F3EF|Japanese castle|:japanese_castle:
&#x1F3F0|castle|:european_castle:
&#x1F3DB|classical building|:classical_building:
&#x1F3DF|stadium|:stadium:
&#x1F3A1|ferris wheel|:ferris_wheel:
&#x1F3A2|roller coaster|:roller_coaster:
&#x26F2|fountain|:fountain:
&#x1F5FB|mount fuji|:mount_fuji:
&#x26EA|church|:church:
&#x1F54C|mosque|:mosque:
&#x1F54D|synagogue|:synagogue:
&#x26E9|shinto shrine|:shinto_shrine:
&#x1F54B|kaaba|:kaaba:
&#x26FA|tent|:tent:
`),
  // Symbols
  rows(`
&#x2764|red heart|:heart:
&#x1F48C|love letter|:love_letter:
&#x1F498|heart with arrow|:cupid:
&#x1F49D|heart with ribbon|:gift_heart:
&#x1F496|sparkling heart|:sparkling_heart:
&#x1F497|growing heart|:heartpulse:
&#x1F493|beating heart|:heartbeat:
&#x1F49E|revolving hearts|:revolving_hearts:
&#x1F495|two hearts|:two_hearts:
&#x1F49F|heart decoration|:heart_decoration:
&#x2763|heart exclamation|:heavy_heart_exclamation_mark_ornament:
&#x1F494|broken heart|:broken_heart:
&#x1F49B|yellow heart|:yellow_heart:
&#x1F49A|green heart|:green_heart:
&#x1F499|blue heart|:blue_heart:
&#x1F49C|purple heart|:purple_heart:
&#x1F4A2|anger symbol|:anger:
&#x1F4A4|ZZZ|:zzz:
&#x1F4AF|hundred points|:100:
&#x1F4AC|speech balloon|:speech_balloon:
&#x1F4AD|thought balloon|:thought_balloon:
&#x1F5EF|right anger bubble|:right_anger_bubble:
&#x1F6D0|place of worship|:place_of_worship:
&#x269B|atom symbol|:atom_symbol:
&#x1F549|om|:om_symbol:
&#x2721|star of David|:star_of_david:
&#x2638|wheel of dharma|:wheel_of_dharma:
&#x262F|yin yang|:yin_yang:
&#x271D|latin cross|:latin_cross:
&#x2626|orthodox cross|:orthodox_cross:
&#x262A|star and crescent|:star_and_crescent:
&#x262E|peace symbol|:peace_symbol:
&#x1F54E|menorah|:menorah_with_nine_branches:
&#x1F52F|dotted six-pointed star|:six_pointed_star:
&#x2648|Aries|:aries:
&#x2649|Taurus|:taurus:
&#x264A|Gemini|:gemini:
&#x264B|Cancer|:cancer:
&#x264C|Leo|:leo:
&#x264D|Virgo|:virgo:
&#x264E|Libra|:libra:
&#x264F|Scorpio|:scorpius:
&#x2650|Sagittarius|:sagittarius:
&#x2651|Capricorn|:capricorn:
&#x2652|Aquarius|:aquarius:
&#x2653|Pisces|:pisces:
&#x26CE|Ophiuchus|:ophiuchus:
&#x1F51F|keycap 10|:keycap_ten:
&#x1F520|input latin uppercase|:capital_abcd:
&#x1F521|input latin lowercase|:abcd:
&#x1F522|input numbers|:1234:
&#x1F523|input symbols|:symbols:
&#x1F524|input latin letters|:abc:
&#x1F170|A button (blood type)|:a:
&#x1F18E|AB button (blood type)|:ab:
&#x1F171|B button (blood type)|:b:
&#x1F191|CL button|:cl:
&#x1F192|COOL button|:cool:
&#x1F193|FREE button|:free:
&#x2139|information|:information_source:
&#x1F194|ID button|:id:
&#x24C2|circled M|:m:
&#x1F195|NEW button|:new:
&#x1F196|NG button|:ng:
&#x1F17E|O button (blood type)|:o2:
&#x1F197|OK button|:ok:
&#x1F17F|P button|:parking:
&#x1F198|SOS button|:sos:
&#x1F199|UP! button|:up:
&#x1F19A|VS button|:vs:
&#x1F201|Japanese “here” button|:koko:
&#x1F202|Japanese “service charge” button|:sa:
&#x1F237|Japanese “monthly amount” button|:u6708:
&#x1F236|Japanese “not free of charge” button|:u6709:
&#x1F22F|Japanese “reserved” button|:u6307:
&#x1F250|Japanese “bargain” button|:ideograph_advantage:
&#x1F239|Japanese “discount” button|:u5272:
&#x1F21A|Japanese “free of charge” button|:u7121:
&#x1F232|Japanese “prohibited” button|:u7981:
&#x1F251|Japanese “acceptable” button|:accept:
&#x1F238|Japanese “application” button|:u7533:
&#x1F234|Japanese “passing grade” button|:u5408:
&#x1F233|Japanese “vacancy” button|:u7a7a:
&#x3297|Japanese “congratulations” button|:congratulations:
&#x3299|Japanese “secret” button|:secret:
&#x1F23A|Japanese “open for business” button|:u55b6:
&#x1F235|Japanese “no vacancy” button|:u6e80:
&#x1F3E7|ATM sign|:atm:
&#x1F6AE|litter in bin sign|:put_litter_in_its_place:
&#x1F6B0|potable water|:potable_water:
&#x267F|wheelchair symbol|:wheelchair:
&#x1F6B9|men’s room|:mens:
&#x1F6BA|women’s room|:womens:
&#x1F6BB|restroom|:restroom:
&#x1F6BC|baby symbol|:baby_symbol:
&#x1F6BE|water closet|:wc:
&#x1F6C2|passport control|:passport_control:
&#x1F6C3|customs|:customs:
&#x1F6C4|baggage claim|:baggage_claim:
&#x1F6C5|left luggage|:left_luggage:
&#x26A0|warning|:warning:
&#x1F6B8|children crossing|:children_crossing:
&#x26D4|no entry|:no_entry:
&#x1F6AB|prohibited|:no_entry_sign:
&#x1F6B3|no bicycles|:no_bicycles:
&#x1F6AD|no smoking|:no_smoking:
&#x1F6AF|no littering|:do_not_litter:
&#x1F6B1|non-potable water|:non-potable_water:
&#x1F6B7|no pedestrians|:no_pedestrians:
&#x1F4F5|no mobile phones|:no_mobile_phones:
&#x1F51E|no one under eighteen|:underage:
&#x2622|radioactive|:radioactive_sign:
&#x2623|biohazard|:biohazard_sign:
&#x203C|double exclamation mark|:bangbang:
&#x2049|exclamation question mark|:interrobang:
&#x2753|red question mark|:question:
&#x2754|white question mark|:grey_question:
&#x2755|white exclamation mark|:grey_exclamation:
&#x2757|red exclamation mark|:exclamation:
&#x3030|wavy dash|:wavy_dash:
&#x267B|recycling symbol|:recycle:
&#x269C|fleur-de-lis|:fleur_de_lis:
&#x1F531|trident emblem|:trident:
&#x1F4DB|name badge|:name_badge:
&#x1F530|Japanese symbol for beginner|:beginner:
&#x2B55|hollow red circle|:o:
&#x2705|check mark button|:white_check_mark:
&#x2611|check box with check|:ballot_box_with_check:
&#x2714|check mark|:heavy_check_mark:
&#x274C|cross mark|:x:
&#x274E|cross mark button|:negative_squared_cross_mark:
&#x27B0|curly loop|:curly_loop:
&#x27BF|double curly loop|:loop:
&#x303D|part alternation mark|:part_alternation_mark:
&#x2733|eight-spoked asterisk|:eight_spoked_asterisk:
&#x2734|eight-pointed star|:eight_pointed_black_star:
&#x2747|sparkle|:sparkle:
&#x00A9|copyright|:copyright:
&#x00AE|registered|:registered:
&#x2122|trade mark|:tm:
&#x2B06|up arrow|:arrow_up:
&#x2197|up-right arrow|:arrow_upper_right:
&#x27A1|right arrow|:arrow_right:
&#x2198|down-right arrow|:arrow_lower_right:
&#x2B07|down arrow|:arrow_down:
&#x2199|down-left arrow|:arrow_lower_left:
&#x2B05|left arrow|:arrow_left:
&#x2196|up-left arrow|:arrow_upper_left:
&#x2195|up-down arrow|:arrow_up_down:
&#x2194|left-right arrow|:left_right_arrow:
&#x21A9|right arrow curving left|:leftwards_arrow_with_hook:
&#x21AA|left arrow curving right|:arrow_right_hook:
&#x2934|right arrow curving up|:arrow_heading_up:
&#x2935|right arrow curving down|:arrow_heading_down:
&#x1F503|clockwise vertical arrows|:arrows_clockwise:
&#x1F504|counterclockwise arrows button|:arrows_counterclockwise:
&#x1F519|BACK arrow|:back:
&#x1F51A|END arrow|:end:
&#x1F51B|ON! arrow|:on:
&#x1F51C|SOON arrow|:soon:
&#x1F51D|TOP arrow|:top:
&#x1F500|shuffle tracks button|:twisted_rightwards_arrows:
&#x1F501|repeat button|:repeat:
&#x1F502|repeat single button|:repeat_one:
&#x25B6|play button|:arrow_forward:
&#x23E9|fast-forward button|:fast_forward:
&#x23ED|next track button|:black_right_pointing_double_triangle_with_vertical_bar:
&#x23EF|play or pause button|:black_right_pointing_triangle_with_double_vertical_bar:
&#x25C0|reverse button|:arrow_backward:
&#x23EA|fast reverse button|:rewind:
&#x23EE|last track button|:black_left_pointing_double_triangle_with_vertical_bar:
&#x1F53C|upwards button|:arrow_up_small:
&#x23EB|fast up button|:arrow_double_up:
&#x1F53D|downwards button|:arrow_down_small:
&#x23EC|fast down button|:arrow_double_down:
&#x23F8|pause button|:double_vertical_bar:
&#x23F9|stop button|:black_square_for_stop:
&#x23FA|record button|:black_circle_for_record:
&#x1F3A6|cinema|:cinema:
&#x1F505|dim button|:low_brightness:
&#x1F506|bright button|:high_brightness:
&#x1F4F6|antenna bars|:signal_strength:
&#x1F4F3|vibration mode|:vibration_mode:
&#x1F4F4|mobile phone off|:mobile_phone_off:
&#x2716|multiply|:heavy_multiplication_x:
&#x2795|plus|:heavy_plus_sign:
&#x2796|minus|:heavy_minus_sign:
&#x2797|divide|:heavy_division_sign:
&#x1F4B1|currency exchange|:currency_exchange:
&#x1F4B2|heavy dollar sign|:heavy_dollar_sign:
&#x1F534|red circle|:red_circle:
&#x1F535|blue circle|:large_blue_circle:
&#x26AB|black circle|:black_circle:
&#x26AA|white circle|:white_circle:
&#x2B1B|black large square|:black_large_square:
&#x2B1C|white large square|:white_large_square:
&#x25FC|black medium square|:black_medium_square:
&#x25FB|white medium square|:white_medium_square:
&#x25FE|black medium-small square|:black_medium_small_square:
&#x25FD|white medium-small square|:white_medium_small_square:
&#x25AA|black small square|:black_small_square:
&#x25AB|white small square|:white_small_square:
&#x1F536|large orange diamond|:large_orange_diamond:
&#x1F537|large blue diamond|:large_blue_diamond:
&#x1F538|small orange diamond|:small_orange_diamond:
&#x1F539|small blue diamond|:small_blue_diamond:
&#x1F53A|red triangle pointed up|:small_red_triangle:
&#x1F53B|red triangle pointed down|:small_red_triangle_down:
&#x1F4A0|diamond with a dot|:diamond_shape_with_a_dot_inside:
&#x1F518|radio button|:radio_button:
&#x1F533|white square button|:white_square_button:
&#x1F532|black square button|:black_square_button:
&#x1F4E2|loudspeaker|:loudspeaker:
&#x1F4E3|megaphone|:mega:
&#x1F508|speaker low volume|:speaker:
&#x1F507|muted speaker|:mute:
&#x1F509|speaker medium volume|:sound:
&#x1F50A|speaker high volume|:loud_sound:
&#x1F514|bell|:bell:
&#x1F515|bell with slash|:no_bell:
&#x2660|spade suit|:spades:
&#x2665|heart suit|:hearts:
&#x2666|diamond suit|:diamonds:
&#x2663|club suit|:clubs:
&#x1F0CF|joker|:black_joker:
&#x1F004|mahjong red dragon|:mahjong:
&#x1F3B4|flower playing cards|:flower_playing_cards:
&#x1F550|one o’clock|:clock1:
&#x1F551|two o’clock|:clock2:
&#x1F552|three o’clock|:clock3:
&#x1F553|four o’clock|:clock4:
&#x1F554|five o’clock|:clock5:
&#x1F555|six o’clock|:clock6:
&#x1F556|seven o’clock|:clock7:
&#x1F557|eight o’clock|:clock8:
&#x1F558|nine o’clock|:clock9:
&#x1F559|ten o’clock|:clock10:
&#x1F55A|eleven o’clock|:clock11:
&#x1F55B|twelve o’clock|:clock12:
&#x1F55C|one-thirty|:clock130:
&#x1F55D|two-thirty|:clock230:
&#x1F55E|three-thirty|:clock330:
&#x1F55F|four-thirty|:clock430:
&#x1F560|five-thirty|:clock530:
&#x1F561|six-thirty|:clock630:
&#x1F562|seven-thirty|:clock730:
&#x1F563|eight-thirty|:clock830:
&#x1F564|nine-thirty|:clock930:
&#x1F565|ten-thirty|:clock1030:
&#x1F566|eleven-thirty|:clock1130:
&#x1F567|twelve-thirty|:clock1230:
`),
];

/** The code points of all emoji with an image, as ranges. There are more than in the picker. */
export const emojiWithPicture: readonly number[] = `
  00A9 00AE
  1F004 1F0CF 1F170-1F171 1F17E-1F17F 1F18E 1F191-1F19A 1F201-1F202 1F21A 1F22F 1F232-1F23A 1F250-1F251
  1F300-1F321 1F324-1F393 1F396-1F397 1F399-1F39B 1F39E-1F3F0 1F3F3-1F3F5 1F3F7-1F3FA 1F400-1F4FD 1F4FF-1F53D
  1F549-1F54E 1F550-1F567 1F56F-1F570 1F573-1F579 1F587 1F58A-1F58D 1F590 1F595-1F596 1F5A5 1F5A8 1F5B1-1F5B2
  1F5BC 1F5C2-1F5C4 1F5D1-1F5D3 1F5DC-1F5DE 1F5E1 1F5E3 1F5EF 1F5F3 1F5FA-1F64F 1F680-1F6C5 1F6CB-1F6D0
  1F6E0-1F6E5 1F6E9 1F6EB-1F6EC 1F6F0 1F6F3 1F910-1F918 1F980-1F984 1F9C0
  203C 2049 2122 2139 2194-2199 21A9-21AA 231A-231B 2328 23E9-23F3 23F8-23FA 24C2 25AA-25AB 25B6 25C0 25FB-25FE
  2600-2604 260E 2611 2614-2615 2618 261D 2620 2622-2623 2626 262A 262E-262F 2638-263A 2648-2653 2660 2663
  2665-2666 2668 267B 267F 2692-2694 2696-2697 2699 269B-269C 26A0-26A1 26AA-26AB 26B0-26B1 26BD-26BE 26C4-26C5
  26C8 26CE-26CF 26D1 26D3-26D4 26E9-26EA 26F0-26F5 26F7-26FA 26FD 2702 2705 2708-270D 270F 2712 2714 2716 271D
  2721 2728 2733-2734 2744 2747 274C 274E 2753-2755 2757 2763-2764 2795-2797 27A1 27B0 27BF 2934-2935 2B05-2B07
  2B1B-2B1C 2B50 2B55 3030 303D 3297 3299
`
  .trim()
  .split(/\s+/)
  .flatMap((range) => {
    const [first = 0, last = first] = range.split("-").map((digits) => Number.parseInt(digits, 16));
    return Array.from({ length: last - first + 1 }, (_, i) => first + i);
  });

function rows(text: string): string[] {
  return text.trim().split("\n");
}
