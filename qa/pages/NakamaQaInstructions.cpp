// The steps, terms and guides of the account's test on a device.
#include "qa/pages/NakamaQaInstructions.h"

#include "sdk/debugger/Screen.h"

// Adds three sections of fixed text and reads no state. Steps A to G stand here twice, in Turkish
// and then in English, so a changed step must be changed in both. They quote row names and
// verdicts from the page, such as Overall or Apply deferred, and must follow when a label there is
// renamed.
void SetupQaInstructions(Screen& screen) {
    screen.OpenFoldout("6. Cihaz QA Adımları (TR)");
    // Overall reaches PASS when the user is signed in, storage is synced, and the three
    // progression pairs are equal and valid, so this step checks the whole chain at once.
    screen.Label("A", "Ana menüye ulaştıktan sonra bu ekranı açın. Overall alanı PASS olmalıdır.");
    screen.Label("B",
        "Bir level tamamlayın ve Synchronize progression now butonuna dokunun. Local, Pending ve Cloud değerleri eşleşmeli; Main-level pair valid alanı PASS olmalıdır.");
    // Player classification is printed as the bridge gives it, with no verdict, so the step has to
    // name the word to look for.
    screen.Label("C",
        "İlk başarılı cloud kaydından sonra uygulamayı yeniden başlatın. Authentication ve Storage kontrolleri PASS, Player classification alanı Returning olmalıdır.");
    screen.Label("D",
        "Oyunu çevrimdışı açıp bir level ilerleyin. İnterneti yeniden açın, Synchronize progression now butonuna dokunun ve local/cloud değerlerinden yüksek olan progression'ın korunduğunu doğrulayın.");
    // These values must be noted before the app is deleted, because the later steps compare the
    // new installation with them and the app's own copy may be gone.
    screen.Label("E1 - Hazırlık",
        "Online senkronizasyondan sonra User ID, Cloud Level/NonLoop, Economy backup confirmed, Sticky ID fingerprint ve Android backup allowed değerlerini kaydedin. Ekonomi yedeği doğrulanmadan oyunu silmeyin. Ham Sticky ID'yi paylaşmayın.");
    // The same environment matters because the server host comes from its definition; another one
    // could lead to a server that does not hold this account.
    screen.Label("E2 - Yeniden kurulum",
        "Uygulamayı yalnızca QA cihazından silin ve aynı build/environment ile aynı cihaza yeniden kurun. Authentication ve ilk storage sync tamamlanana kadar bekleyin.");
    screen.Label("E3 - Hesap kurtarma",
        "Android yedeği Sticky ID'yi gerçekten geri yüklediyse veya platform hesabı bağlıysa aynı User ID ve cloud progression beklenir. Backup allowed Yes tek başına geri yükleme kanıtı değildir.");
    // The order of the comparison finds the failing link. The fingerprint comes first, as it shows
    // whether the device id survived; then the User ID, which shows whether that id led to the
    // same account; the progression last, as it can be judged only within one account.
    screen.Label("E4 - FAIL ayrımı",
        "Fingerprint aynı ama User ID değiştiyse authentication'ı inceleyin. Fingerprint değiştiyse yedek/geri yükleme gerçekleşmemiştir; eski cloud'un gelmemesi storage merge hatası değildir. Aynı User ID gelip progression gelmezse cloud recovery FAIL'dir.");
    screen.Label("F1 - Test verisi",
        "Cloud'un Local'dan yüksek olması yeterlidir; 25/20 yalnızca örnektir. Yeniden kurulumla düşük local oluşturacaksanız önce Senaryo E'de aynı User ID'nin geri geldiğini doğrulayın; aksi hâlde test geçersizdir.");
    // The Gate timing row shows how much of the timeout has passed, which tells the tester when to
    // expect the gate to open.
    screen.Label("F2 - Gecikmeli sync",
        "Yeni kurulumda interneti kapatın veya çok yavaşlatın. Gameplay gate timeout ile açılırsa düşük local progression ile bir level başlatın; level oynanırken interneti geri açın.");
    screen.Label("F3 - Gameplay beklenen",
        "Cloud sync level oynanırken tamamlanırsa aktif board ve level yazısı değişmemelidir. Apply deferred Yes ve Overall WAIT görünmesi bu aşamada normaldir.");
    screen.Label("F4 - Ana menü beklenen",
        "Level'ı bitirip ana menüye dönün. Bekleyen en yüksek progression uygulanmalı; Apply deferred No, Storage values match PASS ve Main-level pair valid PASS olmalıdır.");
    // The gate and the cloud writes are separate flags in the diagnostics, so Play enabled beside
    // blocked writes is the expected pair after a timeout, not a contradiction.
    screen.Label("G",
        "Oyunu yavaş veya kapalı internetle açın. Timeout sonunda gameplay gate'in açıldığını ve Cloud writes alanının bloklu kaldığını doğrulayın. İnternet geldikten sonraki başarılı senkronizasyonda Cloud writes Enabled olmalıdır.");

    // The same steps under the same letters, so that testers working in either language can report
    // by letter.
    screen.OpenFoldout("7. Device QA Steps (EN)");
    screen.Label("A", "Open this screen after reaching Main Menu. Overall must show PASS.");
    // Level and NonLoop are each compared across Local, Pending and Cloud, while the pair check
    // looks at the two within one place. Both can therefore disagree: values may match everywhere
    // and still form a trailing pair.
    screen.Label("B",
        "Complete one level and tap Synchronize progression now. Local, Pending and Cloud must match; Main-level pair valid must show PASS.");
    screen.Label("C",
        "After the first successful cloud save, restart the app. Authentication and Storage checks must show PASS, and Player classification must show Returning.");
    // Follows the merge rule stated on the page, where the highest value wins. With cloud 25 and
    // one more level finished offline, local 26 should stand in all three places after the sync.
    screen.Label("D",
        "Open the game offline and complete one level. Restore the connection, tap Synchronize progression now, and verify that the higher local/cloud progression is preserved.");
    screen.Label("E1 - Preparation",
        "After syncing online, record User ID, Cloud Level/NonLoop, Economy backup confirmed, Sticky ID fingerprint and Android backup allowed. Do not uninstall before the economy backup is confirmed. Do not share the raw Sticky ID.");
    screen.Label("E2 - Reinstall",
        "Delete the app only from the QA device and reinstall the same build/environment on the same device. Wait for authentication and the initial storage sync to finish.");
    screen.Label("E3 - Account recovery",
        "Expect the same User ID and cloud progression only if Android actually restored the Sticky ID or a platform account is linked. Backup allowed Yes alone does not prove a restore occurred.");
    screen.Label("E4 - Failure type",
        "Same fingerprint but different User ID: investigate authentication. Changed fingerprint: backup/restore did not preserve the ID; missing old cloud data is not a storage merge failure. Same User ID without progression: cloud recovery FAIL.");
    // In the example the cloud holds 25 and the device 20. With a different User ID the 25 belongs
    // to another account, so nothing higher could arrive and the result would say nothing about
    // the merge.
    screen.Label("F1 - Test data",
        "Cloud only needs to be higher than Local; 25/20 is just an example. If reinstalling to create a lower local save, first verify Scenario E restored the same User ID; otherwise this test is invalid.");
    screen.Label("F2 - Delayed sync",
        "Start the new installation offline or with a heavily throttled connection. If the gameplay gate opens after timeout, start a level with the lower local progression, then restore the connection during gameplay.");
    // With cloud 25 staged over local 20, Storage values match reads WAIT because the apply is
    // deferred, and Overall reads WAIT because the values differ without a sync error. A FAIL in
    // either row at this stage is a real finding.
    screen.Label("F3 - Expected in gameplay",
        "If cloud sync finishes during the level, the active board and displayed level must not change. Apply deferred Yes and Overall WAIT are normal at this stage.");
    // Once the staged 25 is applied, local, pending and cloud are equal, so the rows that waited
    // during the level can turn to PASS.
    screen.Label("F4 - Expected in Main Menu",
        "Finish the level or safely return to Main Menu. The pending highest progression must be applied; Apply deferred No, Storage values match PASS and Main-level pair valid PASS are required.");
    screen.Label("G",
        "Start with a slow or unavailable connection. After the timeout, verify that the gameplay gate opens while Cloud writes remains blocked. After a successful sync, Cloud writes must show Enabled.");

    // One section for both languages: an entry gives the Turkish text, a slash and the English
    // text, so the two are kept together on one line.
    screen.OpenFoldout("8. Terimler / Terms");
    screen.Label("Apply deferred",
        "Yes: daha yüksek cloud progression gameplay bitene kadar bekletiliyor / the higher cloud progression is staged until gameplay ends. No: bekleyen uygulama yok / nothing is waiting to be applied.");
    screen.Label("Overall WAIT",
        "Gameplay sırasında Apply deferred Yes ise normaldir; hata değildir / normal while a cloud apply is deferred during gameplay; it is not a failure.");
    screen.Label("Storage values match",
        "Local, Pending ve Cloud Level/NonLoop değerlerinin kendi alanlarında eşit olduğunu doğrular / verifies that Local, Pending and Cloud Level/NonLoop values match their counterparts.");
    // Beyond the main range this check does not apply: with 100 main levels, Level 130 with
    // NonLoop 100 is valid, while Level 30 with NonLoop 29 is not.
    screen.Label("Main-level pair valid",
        "Normal ana level aralığında NonLoop değerinin Level'ın gerisinde olmadığını doğrular / verifies that NonLoop does not trail Level inside the non-looping main-level range.");
    screen.Label("Sticky ID fingerprint",
        "Ham kimlik değildir; silmeden önce/sonra karşılaştırın. Değişirse Android yedeği kimliği geri getirmemiş olabilir / compare before and after reinstall; a change suggests the identity was not restored.");
    // Matches the Android backup row, whose PASS also rests on the manifest alone.
    screen.Label("Backup allowed",
        "Yalnızca kurulu Android manifestindeki izni doğrular; yedeğin gerçekten alınıp geri yüklendiğini kanıtlamaz / checks the installed manifest, not actual backup or restore.");
    screen.Label("User ID result",
        "Aynı ID cloud restore testini geçerli kılar. Farklı ID yeni hesap demektir; eski cloud verisinin gelmemesi beklenir / the same ID makes the restore test valid. A different ID means a new account, so old cloud data is not expected.");
    // Ends the terms, so that widgets added to the screen after this call do not fall under them.
    screen.CloseFoldout();
}

// A short guide for the clipboard, limited to scenarios E and F. It is plain text without colour
// tags, and it repeats in one piece what the steps on the page spread over several rows, so a
// change to those steps has to be carried over here and into the Turkish text.
std::string BuildEnglishQaGuidance() {
    // The adjacent literals join into one string, so a line break exists only where it is written
    // out. The last line has none.
    return "SORVAN QA - SCENARIO E/F CLARIFICATION\n"
           "\n"
           "SCENARIO E - Reinstall the application\n"
           "1. After syncing online, record User ID, Cloud Level/NonLoop, Sticky ID fingerprint and Android backup allowed. Do not share the raw Sticky ID.\n"
           "2. Delete the app from the QA device and reinstall the same build/environment on the same device.\n"
           "3. Check the values again after authentication and storage sync complete.\n"
           "PASS: If Android restored the Sticky ID or a platform account is linked, the same User ID and progression return. Backup allowed Yes alone does not prove a restore occurred.\n"
           "CLOUD RECOVERY FAIL: The same User ID returns but progression does not.\n"
           "AUTH/ACCOUNT RECOVERY: Same fingerprint but different User ID requires authentication investigation. A changed fingerprint suggests Android did not restore the identity; missing old cloud data is not a storage merge failure.\n"
           "\n"
           "SCENARIO F - Late synchronization during gameplay\n"
           "Cloud only needs to be higher than Local; 25/20 is only an example. If reinstalling to create a lower/empty local save, first verify the same User ID returned; otherwise the test is invalid. Start the new installation offline or with a heavily throttled connection. If the gameplay gate opens after timeout, start the lower local level and restore the connection during gameplay.\n"
           "During gameplay: The board/level must not change; Apply deferred Yes and Overall WAIT are normal.\n"
           "In Main Menu: Apply deferred No, Storage values match PASS and Main-level pair valid PASS are required.";
}

// Mirrors the English guide line for line. The test splits this text and expects 14 lines, blank
// ones included, so adding or removing a line means changing that number as well.
std::string BuildTurkishQaGuidance() {
    return "SORVAN QA - SENARYO E/F AÇIKLAMASI\n"
           "\n"
           "SENARYO E - Uygulamayı yeniden yükleme\n"
           "1. Online senkronizasyondan sonra User ID, Cloud Level/NonLoop, Sticky ID fingerprint ve Android backup allowed değerlerini kaydedin. Ham Sticky ID'yi paylaşmayın.\n"
           "2. Uygulamayı QA cihazından silip aynı build/environment ile aynı cihaza yeniden kurun.\n"
           "3. Authentication ve storage sync tamamlandıktan sonra değerleri tekrar kontrol edin.\n"
           "PASS: Android yedeği Sticky ID'yi geri yüklediyse veya platform hesabı bağlıysa aynı User ID + progression geri geldi. Backup allowed Yes tek başına geri yükleme kanıtı değildir.\n"
           "CLOUD RECOVERY FAIL: Aynı User ID geldi fakat progression gelmedi.\n"
           "AUTH/ACCOUNT RECOVERY: Fingerprint aynı fakat User ID değiştiyse authentication'ı inceleyin. Fingerprint değiştiyse Android yedeği kimliği geri getirmemiş olabilir; eski cloud verisinin gelmemesi storage merge hatası değildir.\n"
           "\n"
           "SENARYO F - Gameplay sırasında geç senkronizasyon\n"
           "Cloud'un Local'dan yüksek olması yeterlidir; 25/20 sadece örnektir. Yeniden kurulumla daha düşük/boş local save oluşturacaksanız önce aynı User ID'nin geri geldiğini doğrulayın; aksi hâlde test geçersizdir. Yeni kurulumu internet kapalı veya çok yavaş bağlantıyla başlatın. Gameplay gate timeout ile açılırsa düşük local level'ı başlatın ve level oynanırken interneti geri açın.\n"
           "Gameplay sırasında: Board/level değişmemeli; Apply deferred Yes ve Overall WAIT normaldir.\n"
           "Ana menüde: Apply deferred No, Storage values match PASS ve Main-level pair valid PASS olmalıdır.";
}
