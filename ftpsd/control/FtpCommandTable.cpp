/*
 * Ties each FTP verb to the method that carries it out, to the flags for its conditions and, for
 * some, to the text that FEAT shows for it. ProcessHelp walks the same table to list the verbs and
 * ProcessFeat to list the features, so a new entry shows up in HELP by itself, and in FEAT if it
 * has such text. ProcessFeat splits that text at line breaks and fills in the $(...) marks.
 */
#include "ftpsd/control/FtpCommandProcessor.h"

// HELP and FEAT keep this order.
std::span<const FtpCommandProcessor::FtpCommandEntry> FtpCommandProcessor::GetCommandTable() {
  using P = FtpCommandProcessor;
  constexpr uint8_t kUsual = kLogin | kTlsIfAll;
  // Has the bits of kUsual and one more, so a change to kUsual reaches the verbs marked kOnPath as
  // well.
  constexpr uint8_t kOnPath = kUsual | kPath;
  // Static, because the caller gets a span, which only points to the entries: a local array would
  // be gone on return.
  static constexpr FtpCommandEntry kTable[] = {
      {"USER", kTlsIfAll | kTlsIfLogin, &P::ProcessUser},
      {"PASS", kTlsIfAll | kTlsIfLogin, &P::ProcessPass},
      {"QUIT", 0, &P::ProcessQuit},
      {"AUTH", 0, &P::ProcessAuth, "AUTH TLS\nAUTH SSL"},
      {"PBSZ", 0, &P::ProcessPbsz, "PBSZ"},
      {"PROT", kTlsIfAll, &P::ProcessProt, "PROT"},
      {"CCC", kLogin, &P::ProcessCcc},
      {"PASV", kUsual, &P::ProcessPasv},
      {"EPSV", kUsual, &P::ProcessEpsv},
      {"PORT", kUsual, &P::ProcessPort},
      {"EPRT", kUsual, &P::ProcessEprt},
      {"TYPE", kUsual, &P::ProcessType},
      {"PWD", kUsual, &P::ProcessPwd},
      {"XPWD", kUsual, &P::ProcessPwd},
      {"CWD", kOnPath, &P::ProcessCwd},
      {"XCWD", kOnPath, &P::ProcessCwd},
      {"CDUP", kUsual, &P::ProcessCdup},
      {"XCUP", kUsual, &P::ProcessCdup},
      {"DELE", kOnPath, &P::ProcessDele},
      {"RMD", kOnPath, &P::ProcessRmd},
      {"XRMD", kOnPath, &P::ProcessRmd},
      {"MKD", kOnPath, &P::ProcessMkd},
      {"XMKD", kOnPath, &P::ProcessMkd},
      {"RNFR", kOnPath, &P::ProcessRnfr},
      {"RNTO", kOnPath, &P::ProcessRnto},
      {"SYST", kUsual, &P::ProcessSyst},
      {"NOOP", kUsual, &P::ProcessNoop},
      {"HELP", kUsual, &P::ProcessHelp},
      {"STRU", kUsual, &P::ProcessStru},
      {"MODE", kUsual, &P::ProcessMode},
      {"SIZE", kOnPath, &P::ProcessSize, "SIZE"},
      {"REST", kUsual, &P::ProcessRest, "REST STREAM"},
      {"FEAT", kUsual, &P::ProcessFeat},
      {"OPTS", kUsual, &P::ProcessOpts},
      {"LANG", kTlsIfAll, &P::ProcessLang, "LANG $(LANG)"},
      {"MLST", kOnPath, &P::ProcessMlst, "MLST $(MLST)"},
      {"MLSD", kOnPath, &P::ProcessMlsd},
      {"LIST", kOnPath, &P::ProcessTransfer<TransferKind::List>},
      {"NLST", kOnPath, &P::ProcessTransfer<TransferKind::Nlst>},
      {"RETR", kOnPath, &P::ProcessTransfer<TransferKind::Retr>},
      {"STOR", kOnPath, &P::ProcessTransfer<TransferKind::Stor>},
      {"APPE", kOnPath, &P::ProcessTransfer<TransferKind::Appe>},
      {"MFF", kOnPath, &P::ProcessMff, "MFF $(MFF)"},
      {"MFMT", kOnPath, &P::ProcessMfmt, "MFMT"},
      {"MDTM", kOnPath, &P::ProcessMdtm, "MDTM"},
      {"ABOR", kUsual, &P::ProcessAbor},
  };
  return kTable;
}
